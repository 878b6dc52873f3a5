import { useWork } from "./editor-context";
import type { EditorState } from "./work-editor";

interface Props {
  /** One that is no longer connected stays, so that the author sees it. */
  chosen?: string;
}

/** The models that can tell the work. */
export function ModelOptions({ chosen }: Props) {
  // A site pays its models with points, and says which one answers by itself.
  const first = useWork(({ models }) => models.find(one => "is_recommend" in one && one.is_recommend));
  return (
    <Options
      chosen={chosen}
      unchosen={first ? `默认连接（${first.price}/1k）` : "默认连接"}
      labelOf={({ label, price }) => `${label}（${price}/1k）`}
    />
  );
}

/** The models that can do one part of a work; without a choice the work's own does it. */
export const PartModelOptions = ({ chosen }: Props) => (
  <Options chosen={chosen} unchosen="跟随作品模型" labelOf={({ label }) => label} />
);

function Options({
  chosen = "",
  unchosen,
  labelOf,
}: Props & { unchosen: string; labelOf(model: EditorState["models"][number]): string }) {
  const models = useWork(state => state.models);
  const isKnown = !chosen || models.some(({ model }) => model === chosen);
  return (
    <>
      <option value="">{unchosen}</option>
      {models.map(offer => (
        <option key={offer.id} value={offer.model} translate="no">
          {labelOf(offer)}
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
