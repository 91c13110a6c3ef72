const words = "the tide turns at six and nobody knows why it does so every day of the year".split(" ");
const apps = ["Mail", "Browser", "Code", "Notes", "WezTerm"];

/** A day of somebody who types, reads and copies. */
export function memoryEvents(count: number, begun = new Date("2024-05-01T08:00:00").getTime()) {
  let seed = 7;
  const next = (most: number) => (seed = (seed * 48_271) % 2_147_483_647) % most;
  const text = (length: number) => Array.from({ length }, () => words[next(words.length)]).join(" ");
  let page = text(60);
  return Array.from({ length: count }, (_, at) => {
    const app = apps[Math.floor(at / 40) % apps.length]!;
    const type = (["key", "wtext", "key", "copy"] as const)[next(4)]!;
    if (next(6) === 0) page = text(60);
    const typed = `${text(6)}[Backspace][Backspace]ed`;
    return {
      seq: at + 1,
      ts: begun + at * 700,
      type,
      app,
      title: `Document ${Math.floor(at / 200)}`,
      text: type === "wtext" ? page : typed,
      device_mono: at,
    };
  });
}
