export type DiffLine = { sign: " " | "+" | "-"; text: string };

const linesOf = (text: string): string[] => (text === "" ? [] : text.replace(/\n$/, "").split("\n"));

/** The shortest way from one text to another, line by line. For the small files of simulated apps. */
export function diffLines(before: string, after: string): DiffLine[] {
  const [old, now] = [linesOf(before), linesOf(after)];
  const common = Array.from({ length: old.length + 1 }, () => Array.from({ length: now.length + 1 }, () => 0));
  for (let a = old.length - 1; a >= 0; a--)
    for (let b = now.length - 1; b >= 0; b--)
      common[a]![b] = old[a] === now[b] ? common[a + 1]![b + 1]! + 1 : Math.max(common[a + 1]![b]!, common[a]![b + 1]!);
  const lines: DiffLine[] = [];
  for (let a = 0, b = 0; a < old.length || b < now.length;) {
    if (a < old.length && b < now.length && old[a] === now[b]) {
      lines.push({ sign: " ", text: old[a]! });
      a++;
      b++;
    } else if (a < old.length && (b === now.length || common[a + 1]![b]! >= common[a]![b + 1]!))
      lines.push({ sign: "-", text: old[a++]! });
    else lines.push({ sign: "+", text: now[b++]! });
  }
  return lines;
}

/** The same as a patch of one hunk. */
export function patchOf(path: string, before: string | undefined, after: string | undefined): string {
  const lines = diffLines(before ?? "", after ?? "");
  const count = (sign: "+" | "-") => lines.filter((line) => line.sign === " " || line.sign === sign).length;
  const head = [
    `diff --git a/${path} b/${path}`,
    ...(before === undefined ? ["new file mode 100644"] : []),
    ...(after === undefined ? ["deleted file mode 100644"] : []),
    `--- ${before === undefined ? "/dev/null" : `a/${path}`}`,
    `+++ ${after === undefined ? "/dev/null" : `b/${path}`}`,
    `@@ -${before ? 1 : 0},${count("-")} +${after ? 1 : 0},${count("+")} @@`,
  ];
  return [...head, ...lines.map(({ sign, text }) => sign + text), ""].join("\n");
}
