import type { Scenario } from "./steps.ts";

/** What agents do on the owner's own computer. */
const tidy = `cd "$HOME"
mkdir -p "Tidied by Tolv"
for n in 1 2 3 4 5; do
  echo "Looking at part $n of 5"
  sleep 1
done
ls "Tidied by Tolv" | wc -l`;

export const computerTurns: Scenario["turns"] = [
  {
    when: "tidy my desktop",
    repeat: true,
    steps: [
      { think: "A short script is enough. The owner reads it before it runs." },
      { computer: "ps.submit", params: { script: tidy, timeout_ms: 30_000 }, label: "Run a script on your computer" },
      { say: "That is what came of it. I can only run what you have agreed to." },
    ],
  },
  {
    when: "in my browser",
    repeat: true,
    steps: [
      { think: "The town library's site is only reached from the owner's computer." },
      { computer: "navigate", params: { url: "{library}/" }, label: "Open the library’s page" },
      { wait: 700 },
      { computer: "scroll", params: { direction: "down", amount: 200 }, label: "Scroll" },
      { wait: 700 },
      { computer: "click", on: "books that you have borrowed", label: "Open the borrowed books" },
      { wait: 700 },
      { computer: "snapshot", label: "Read the page" },
      {
        say: "The library is open from Tuesday to Friday, 10:00 to 18:30, and on Saturday until 13:00. Your borrowed books are shown to members: if you sign in on the page beside this chat, I can look when they are due.",
      },
    ],
  },
  {
    when: "my books",
    repeat: true,
    steps: [
      { computer: "navigate", params: { url: "{library}/loans" }, label: "Open the borrowed books" },
      { computer: "snapshot", label: "Read the page" },
      { say: "I have looked at the list on the library’s page. It stands beside this chat." },
    ],
  },
  {
    when: "my programs",
    repeat: true,
    steps: [
      { computer: "ui.list-apps", within: 60_000, label: "Look which programs are open" },
      { say: "I see what you have let me see. Tell me what to do in which of them." },
    ],
  },
  {
    when: "in my folder",
    repeat: true,
    steps: [
      { computer: "file.list", params: { path: "." }, label: "Look into your folder" },
      {
        say: "That is what I find on your computer. If I can’t see anything, open a folder to me: Settings, Connections, This computer.",
      },
    ],
  },
];
