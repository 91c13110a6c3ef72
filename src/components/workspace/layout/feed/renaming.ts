import { create } from "zustand";

type Renaming = {
  /** The conversation that gets another title. */
  key?: string | undefined;
  /** The title as far as it is written. */
  text?: string | undefined;
};

/** An answer can bring a conversation to another place of the list while its title is being written. */
export const useRenaming = create<Renaming>(() => ({}));

/** The device hasn't taken this title. Who tries again goes on with it. */
let refused: Required<Renaming> | undefined;
export const keepRefused = (key: string, text: string): void => void (refused = { key, text });

export const beginRenaming = (key: string): void =>
  useRenaming.setState(refused?.key === key ? refused : { key }, true);
export const keepTitle = (text: string): void => useRenaming.setState({ text });
export const keptTitle = (): string | undefined => useRenaming.getState().text;
export function endRenaming(): void {
  refused = undefined;
  useRenaming.setState({}, true);
}
