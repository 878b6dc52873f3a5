import { useWork } from "./editor-context";

/** What a select of models offers. One that was chosen and is no longer connected stays, so that the author sees it. */
export function ModelOptions({ chosen = "" }: { chosen?: string }) {
  const models = useWork(state => state.models);
  const isKnown = !chosen || models.some(({ model }) => model === chosen);
  return (
    <>
      <option value="">默认连接</option>
      {models.map(({ id, label, model, price }) => (
        <option key={id} value={model} translate="no">
          {label}（{price}/1k）
        </option>
      ))}
      {!isKnown && (
        <option value={chosen} translate="no">
          {chosen}
        </option>
      )}
    </>
  );
}
