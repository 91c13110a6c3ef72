import { create } from "zustand";

export type DeleteLayer = {
  id: number;
  state: "running" | "done" | "failed";
  /** Set once the delete takes so long that it is worth showing. */
  isShown: boolean;
  scanned?: { files: number; folders: number; bytes: number };
  deletedFiles: number;
  deletedBytes: number;
  currentPath: string;
  message?: string;
  code?: string;
  error?: unknown;
  cancel: () => void;
};

type Running = {
  show: () => void;
  applyScan: (files: number, folders: number, bytes: number) => void;
  applyProgress: (deletedFiles: number, deletedBytes: number, currentPath: string) => void;
  finishSuccess: (deletedFiles: number) => void;
  finishError: (message: string, code: string | undefined, error: unknown) => void;
  close: () => void;
};

type DeleteProgress = {
  /** Each delete has its own, so that the end of one closes no other. */
  layers: readonly DeleteLayer[];
  /** `cancel` is what the layer's button does. */
  start: (cancel: () => void) => Running;
  close: (id: number) => void;
};

let lastId = 0;

export const useDeleteProgressStore = create<DeleteProgress>((set, get) => ({
  layers: [],
  start: (cancel) => {
    const id = ++lastId;
    const change = (changes: Partial<DeleteLayer>) =>
      set(({ layers }) => ({ layers: layers.map((layer) => (layer.id === id ? { ...layer, ...changes } : layer)) }));
    const layer: DeleteLayer = {
      id,
      state: "running",
      isShown: false,
      deletedFiles: 0,
      deletedBytes: 0,
      currentPath: "",
      cancel,
    };
    set(({ layers }) => ({ layers: [...layers, layer] }));
    return {
      show: () => change({ isShown: true }),
      applyScan: (files, folders, bytes) => change({ scanned: { files, folders, bytes } }),
      applyProgress: (deletedFiles, deletedBytes, currentPath) => change({ deletedFiles, deletedBytes, currentPath }),
      finishSuccess: (deletedFiles) => change({ state: "done", deletedFiles }),
      finishError: (message, code, error) =>
        change({ state: "failed", message, error, ...(code !== undefined && { code }) }),
      close: () => get().close(id),
    };
  },
  close: (id) => set(({ layers }) => ({ layers: layers.filter((layer) => layer.id !== id) })),
}));
