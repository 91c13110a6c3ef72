import { isRecord } from "#shared/readers.ts";
import type { ComputerStep, Scenario, Step } from "./steps.ts";

/** What agents do on the owner's own computer. */
const tidy = `cd "$HOME"
mkdir -p "Tidied by Tolv"
for n in 1 2 3 4 5; do
  echo "Looking at part $n of 5"
  sleep 1
done
ls "Tidied by Tolv" | wc -l`;

type Answer = Record<string, unknown>;

/** Why something didn't come about, in the words of whoever was there. */
function whyNot({ error, code, state, exit_code: exit }: Answer): string {
  const reason = JSON.stringify([error, code, state]).toLowerCase();
  if (reason.includes("pc_powershell_busy"))
    return "Another script is still running on your computer, or waits for your answer there. Ask me again after it.";
  if (reason.includes("no computer")) return "No computer of yours is connected now, so I couldn’t do that.";
  if (/refus|den(?:y|ied)|reject|declin/.test(reason)) return "You didn’t allow it, so nothing was done.";
  if (/cancel|stopp|abort/.test(reason)) return "It was stopped before its end. What it had done until then stays.";
  if (/expir|timeout|timed|deadline/.test(reason))
    return "Your computer didn’t answer in time, so I don’t know that it was done.";
  if (typeof exit === "number" && exit !== 0) return `The script ended with an error (${exit}).`;
  return "That didn’t work on your computer.";
}

/** One step after the other, each only when the one before has worked. */
const inTurn = ([first, ...rest]: readonly ComputerStep[], then: (last: Answer) => Step[]): Step[] =>
  first
    ? [
        {
          ...first,
          reads: (answer) => {
            // A page can be read although it didn’t scroll.
            if (answer["ok"] !== true && (first.computer !== "scroll" || rest.length === 0))
              return [{ say: whyNot(answer) }];
            return rest.length ? [{ wait: 700 }, ...inTurn(rest, then)] : then(answer);
          },
        },
      ]
    : [];

const lastLine = (text: unknown) => (typeof text === "string" ? text : "").trim().split("\n").at(-1) ?? "";

/** Names in a list of files or programs, whichever of the usual forms it has. */
const namesIn = (answer: Answer): string[] =>
  Object.values(answer)
    .filter(Array.isArray)
    .flat()
    .flatMap((one: unknown) => {
      const name = isRecord(one) ? (one["name"] ?? one["title"]) : one;
      return typeof name === "string" && name ? [name] : [];
    });

const listing =
  (what: string, none: string) =>
  (answer: Answer): Step[] => {
    const names = [...new Set(namesIn(answer))];
    const more = names.length > 12 ? `\n\nThere are ${names.length - 12} more.` : "";
    return [
      {
        say: names.length
          ? `${what}\n\n${names
              .slice(0, 12)
              .map((name) => `- ${name}`)
              .join("\n")}${more}`
          : none,
      },
    ];
  };

export const computerTurns: Scenario["turns"] = [
  {
    when: "tidy my desktop",
    repeat: true,
    steps: [
      { think: "A short script is enough. The owner reads it before it runs." },
      ...inTurn(
        [
          {
            computer: "ps.submit",
            params: { script: tidy, timeout_ms: 30_000 },
            label: "Run a script on your computer",
          },
        ],
        ({ stdout }) => [
          {
            say: `The script ran to its end. The folder “Tidied by Tolv” is there, with ${lastLine(stdout) || "0"} things in it.`,
          },
        ],
      ),
    ],
  },
  {
    when: "in my browser",
    repeat: true,
    steps: [
      { think: "The town library's site is only reached from the owner's computer." },
      ...inTurn(
        [
          { computer: "navigate", params: { url: "{library}/" }, label: "Open the library’s page" },
          { computer: "scroll", params: { direction: "down", amount: 200 }, label: "Scroll" },
          { computer: "click", on: "books that you have borrowed", label: "Open the borrowed books" },
          { computer: "snapshot", label: "Read the page" },
        ],
        () => [
          {
            say: "The library is open from Tuesday to Friday, 10:00 to 18:30, and on Saturday until 13:00. Your borrowed books are shown to members: if you sign in on the page beside this chat, I can look when they are due.",
          },
        ],
      ),
    ],
  },
  {
    when: "my books",
    repeat: true,
    steps: inTurn(
      [
        { computer: "navigate", params: { url: "{library}/loans" }, label: "Open the borrowed books" },
        { computer: "snapshot", label: "Read the page" },
      ],
      () => [{ say: "I have looked at the list on the library’s page. It stands beside this chat." }],
    ),
  },
  {
    when: "my programs",
    repeat: true,
    steps: inTurn(
      [{ computer: "ui.list-apps", within: 60_000, label: "Look which programs are open" }],
      listing("These programs are open to me:", "You have opened no program to me yet."),
    ),
  },
  {
    when: "in my folder",
    repeat: true,
    steps: inTurn(
      [{ computer: "file.list", params: { path: "." }, label: "Look into your folder" }],
      listing(
        "That is what I find on your computer:",
        "I can’t see anything there. Open a folder to me: Settings, Connections, This computer.",
      ),
    ),
  },
];
