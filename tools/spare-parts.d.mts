export function takeAway(folder: string): void;
export function bringBack(folder: string): void;
