/** How the work looks, sounds and plays. */
export function OtherTab() {
  return <div className="st-fields" />;
}
