import { create } from "zustand";

/**
 * How often each place was chosen while the user was there already. Such a press leads back to the place's beginning;
 * the address does that for most pages, and one that keeps more than its address has begins anew with each number.
 */
const usePlaceBeginnings = create<Record<string, number>>(() => ({}));

export const useBeginning = (place: string): number => usePlaceBeginnings((times) => times[place] ?? 0);

export const beginAgain = (place: string): void =>
  usePlaceBeginnings.setState((times) => ({ [place]: (times[place] ?? 0) + 1 }));
