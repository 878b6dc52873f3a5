import { createContext, useContext } from "react";
import { usePart } from "../controls/store";
import type { EditorState, WorkEditor } from "./work-editor";

export const EditorContext = createContext<WorkEditor | null>(null);

export function useEditor(): WorkEditor {
  const editor = useContext(EditorContext);
  if (!editor) throw new Error("There is no work in the editor.");
  return editor;
}

/** A part of the work that a component shows; it is drawn anew only when that part changes. */
export const useWork = <Part>(pick: (state: EditorState) => Part): Part => usePart(useEditor(), pick);
