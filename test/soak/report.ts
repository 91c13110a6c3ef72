const faults: string[] = [];

export const say = (line: string): void => void process.stdout.write(`${line}\n`);

/** Tells what was looked at, and remembers it when it is wrong. */
export function check(isRight: boolean, what: string): void {
  say(`${isRight ? "  ok  " : "WRONG "} ${what}`);
  if (!isRight) faults.push(what);
}

/** Right when nothing was found. */
export const checkNone = (found: string[], what: string): void =>
  check(found.length === 0, [what, ...found].join("\n         "));

export const isAllRight = (): boolean => faults.length === 0;
