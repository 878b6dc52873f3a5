/** Steps that follow each reply. */
export function WorkflowTab() {
  return <div className="st-fields" />;
}

/** Texts that the model may look things up in. */
export function KnowledgeTab() {
  return <div className="st-fields" />;
}
