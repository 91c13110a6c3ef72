import { useSyncExternalStore } from "react";
import type { LayoutEditor, LayoutEditorState } from "../editing/layout-editor.ts";

export const useEditorState = (editor: LayoutEditor): LayoutEditorState =>
  useSyncExternalStore(editor.subscribe, () => editor.state);
