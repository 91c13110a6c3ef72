import { create } from "zustand";

type DeleteRequest = {
  mode: "choose";
  /** How many files and folders are to go, and the name when there is only one. */
  count: number;
  name?: string | undefined;
  /** A transfer that isn't over would stop. */
  isInUse?: boolean;
  onTrash: () => void;
  onDelete: () => void;
};

type DeleteChooser = {
  request: DeleteRequest | null;
  open: (request: DeleteRequest) => void;
  /** Neither of the two happens. */
  dismiss: () => void;
};

/** Asks whether files go into the recycle bin or for good. */
export const useDeleteChooserStore = create<DeleteChooser>((set) => ({
  request: null,
  open: (request) => set({ request }),
  dismiss: () => set({ request: null }),
}));
