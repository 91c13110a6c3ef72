import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { RichText } from "./rich-text.tsx";

/** Every text that a reader sees while the reply grows by single characters. */
function stagesOf(reply: string): string[] {
  const { container, rerender, unmount } = render(<RichText content="" streaming agentId="main" />);
  const stages = Array.from({ length: reply.length }, (_, end) => {
    rerender(<RichText content={reply.slice(0, end + 1)} streaming agentId="main" />);
    return container.textContent.replace(/\s+/g, "");
  });
  rerender(<RichText content={reply} agentId="main" />);
  stages.push(container.textContent.replace(/\s+/g, ""));
  unmount();
  return stages;
}

test.each([
  "It used **412 kWh more** than *last* year, ~~or~~ `less than` that. 5 * 3 and snake_case_names stay, so does 2 < 3.",
  "***Note:** it is cold.* So ***warm* is dear**, and ***both*** hold for x_{max}, _too_.",
  "See [the log](https://example.com/a_b_(c)) and ![a chart](https://example.com/x.png), [sic] & &amp; https://example.com/x_y.",
  "Text\n\n## A heading\n\nMore text\n- one **item**\n- two `items`\n  1. inner\n  2. more\n- [ ] to do\n- [x] done\n\n> a quote\n\n---\n\nEnd",
  "12 things:\n\n1. First\n2. Second *one*\n\n10. Tenth\n\n42 is a number.",
  "| Name | Value |\n| --- | ---: |\n| **a** | `b` |\n| c | d |\n\nAfter the table.",
  "Name | Value\n--- | ---:\n**a** | `b`\nc | d\n\nEither this | or that, as in `a | b`.\n\nx | y\n- z",
  "| a | b |\n|---|---|\n| www.example.com | https://example.com |\n\n```js\nconst a = {\n  [key]: value,\n};\n```",
  "Run:\n\n```sh\n# install\nnpm install --save\n\n- not a list\n```\n\nThen `npm start`.",
  "1. Run:\n\n   ```sh\n   npm `pwd` **x\n   ```\n\n   Then **go**.\n\n   | a | b |\n   |---|---|\n   | c | d |\n2. Next\n\n> ~~~\n> a_b *c\n> ~~~\n> done",
  "The file /data/agents/main/output/Heat.pdf is there, `/data/agents/main/output/a b.csv` too, and output/c.txt as well.",
  "**注意：**水要热。他说**“好”**了，又说**“不”**，见[日志](https://example.com/日志)。",
  "So:\n\n$$\nx\n$$\n\nand $a$.",
  "It costs $5 to $10, not $HOME. 👨‍👩‍👧 and 🇳🇴 and é.",
  "Not \\*bold\\*, but **&amp; so** and **<b> that** at <https://example.com/a>.\n\n- [ ] one\n- [ ] **other**\n\n> | a | b |\n> |---|---|\n> | c | d |",
  "It lies at https://example.com/_next/path_(x)_y, and **https://www.example.com/*a_** goes *there*, too.",
  "A note[^1] and <b>tags</b>.<br>\n\n[^1]: The note.",
  "H<sub>2</sub>O, **10 m<sup>2</sup>**, `<sub>` and <kbd>Ctrl</kbd> + <kbd>C</kbd>.",
])("nothing that was shown goes again: %#", (reply) => {
  const stages = stagesOf(reply);
  for (const [at, stage] of stages.entries()) {
    const next = stages[at + 1];
    if (next !== undefined && !next.startsWith(stage)) expect([reply.slice(0, at + 2), next]).toEqual(["", stage]);
  }
  expect(stages.at(-1)).not.toBe("");
});

test("the line above a growing item stays what it is", () => {
  const list =
    "- See\n  - [the log](https://example.com)\n  - https://example.com\n  1. output/c.txt\n  - [ ] **to do**";
  const { container, rerender } = render(<RichText content="" streaming agentId="main" />);
  for (let end = 1; end <= list.length; end++) {
    rerender(<RichText content={list.slice(0, end)} streaming agentId="main" />);
    expect([list.slice(0, end), container.querySelector("h1, h2")]).toEqual([list.slice(0, end), null]);
  }
});

test("the headings of a table stay where they are while it grows", () => {
  const table =
    "| Option | For | Price |\n| :- | :-: | -: |\n| Heat pump | Cheap, quiet and it lasts long | 12 |\n| Gas | Known | 6 |";
  const { container, rerender } = render(<RichText content="" streaming />);
  const places = new Set<string | undefined>();
  for (let end = 1; end <= table.length; end++) {
    rerender(<RichText content={table.slice(0, end)} streaming />);
    places.add(container.querySelector("thead")?.innerHTML);
  }
  places.delete(undefined);
  expect([places.size, container.querySelectorAll("td")[1]?.textContent]).toEqual([
    3,
    "Cheap, quiet and it lasts long",
  ]);
});

test("a link whose address has come stays one while further addresses follow", () => {
  const reply = "See [one][1] and [two][2].\n\n[1]: https://x.test/1\n\n[2]: https://x.test/2\n\nEnd";
  const { container, rerender } = render(<RichText content="" streaming />);
  const links = Array.from({ length: reply.length }, (_, end) => {
    rerender(<RichText content={reply.slice(0, end + 1)} streaming />);
    return container.querySelectorAll("a").length;
  });
  expect(links.filter((count, at) => count !== links[at - 1])).toEqual([0, 1, 2]);
});
