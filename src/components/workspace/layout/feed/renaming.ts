import { create } from "zustand";

type Renaming = {
  /** The conversation that gets another title. */
  key?: string | undefined;
  /** The title as far as it is written. */
  text?: string | undefined;
};

/** An answer can bring a conversation to another place of the list while its title is being written. */
export const useRenaming = create<Renaming>(() => ({}));

export const beginRenaming = (key: string): void => useRenaming.setState({ key }, true);
export const keepTitle = (text: string): void => useRenaming.setState({ text });
export const keptTitle = (): string | undefined => useRenaming.getState().text;
export const endRenaming = (): void => useRenaming.setState({}, true);
