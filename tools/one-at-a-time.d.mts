/** Runs the work when no other process does work of this name in this folder. */
export function oneAtATime<T>(name: string, work: () => T | Promise<T>): Promise<T>;
