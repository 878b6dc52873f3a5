import { AiAssistCard } from "./assist-card";

/** What the world knows of itself: entries that the model is told when their words occur. */
export function WorldTab() {
  return (
    <>
      <AiAssistCard />
      <div className="st-fields" />
    </>
  );
}
