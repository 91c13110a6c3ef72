import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { FilePreviewProvider } from "#src/components/preview/file-preview-context.ts";
import { settingsPages } from "#src/components/profile/settings/settings-pages.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { processorTime } from "#test/support/processor-time.ts";
import type { MarkdownContentProps } from "./markdown-content.tsx";
import { RichText } from "./rich-text.tsx";
import { ProducedLinksContext } from "./surroundings.ts";

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** What is drawn, without the groups and the looks. */
function drawn(content: string, props: Omit<MarkdownContentProps, "content"> = {}): string {
  const { container } = render(<RichText content={content} {...props} />);
  return [...container.querySelectorAll(".markdown-group")]
    .map(({ innerHTML }) => innerHTML)
    .join("")
    .replace(/<svg.*?<\/svg>/g, "")
    .replace(/ (?:class|rel|target|title)="[^"]*"/g, "")
    .replace(/\n/g, "");
}

test.each([
  ["one\ntwo", "<p>onetwo</p>"],
  ["a<br>b <b>c</b> <!-- d -->", "<p>a<br>b &lt;b&gt;c&lt;/b&gt; </p>"],
  [
    "H<sub>2</sub>O <kbd>Ctrl</kbd> <sup>**2**</sup> <sub id=x>a</sub> <sub>b `</sub>`",
    "<p>H<sub>2</sub>O <code>Ctrl</code> <sup><strong>2</strong></sup> &lt;sub id=x&gt;a&lt;/sub&gt; &lt;sub&gt;b <code>&lt;/sub&gt;</code></p>",
  ],
  ["~5 to ~10 ~~no~~", "<p>~5 to ~10 <del>no</del></p>"],
  [
    '- [1]: https://example.com "A log"\n\n[2]: https://example.com',
    '<ul dir="auto"><li>[1]: <a href="https://example.com">https://example.com</a> A log</li></ul>',
  ],
  ["3. a\n4. b", '<ol dir="auto" start="3"><li>a</li><li>b</li></ol>'],
  ["- a **b**\n  - c\n\n- d", '<ul dir="auto"><li>a <strong>b</strong><ul><li>c</li></ul></li><li>d</li></ul>'],
  ["-\n  **a**\n- b", '<ul dir="auto"><li><strong>a</strong></li><li>b</li></ul>'],
  [
    "| a | b \\| c |\n|:-:|--:|\n| `d` |",
    '<div dir="auto"><table><thead><tr><th style="text-align: center; width: 120px;">a</th><th style="text-align: right; width: 120px;">b | c</th></tr></thead><tbody><tr><td style="text-align: center;"><code>d</code></td><td style="text-align: right;"></td></tr></tbody></table></div>',
  ],
  ["| only text", "<p>| only text</p>"],
  ["[a][x] [b](/workspace/store/x)\n\n[x]: https://x.test", '<p><a href="https://x.test">a</a> <span>b</span></p>'],
  [
    "见https://x.test/a（b）和 https://x.test/北京，请上www.x.test看。[去](https://x.test/，a)看",
    '<p>见<a href="https://x.test/a">https://x.test/a</a>（b）和 <a href="https://x.test/%E5%8C%97%E4%BA%AC">https://x.test/北京</a>，请上<a href="http://www.x.test">www.x.test</a>看。<a href="https://x.test/%EF%BC%8Ca">去</a>看</p>',
  ],
  [
    "詳しくはhttps://x.test/sakuraをご覧ください。 https://x.test/さくら",
    '<p>詳しくは<a href="https://x.test/sakura">https://x.test/sakura</a>をご覧ください。 <a href="https://x.test/%E3%81%95%E3%81%8F%E3%82%89">https://x.test/さくら</a></p>',
  ],
  [
    "[去](https://x.test/【新】片www.x.test.mkv)，见https://x.test/片www.x.test.mkv",
    '<p><a href="https://x.test/%E3%80%90%E6%96%B0%E3%80%91%E7%89%87www.x.test.mkv">去</a>，见<a href="https://x.test/%E7%89%87www.x.test.mkv">https://x.test/片www.x.test.mkv</a></p>',
  ],
  [
    "好<!-- 见 https://x.test/a，`好` -->。注释以 <!-- 开头，见 https://x.test/b，好",
    '<p>好。注释以 &lt;!-- 开头，见 <a href="https://x.test/b">https://x.test/b</a>，好</p>',
  ],
  [
    "[https://bank.test/in](https://evil.test/x) [**bank.com**](https://evil.test) [www.x.test](https://docs.x.test/a) [notes.md](https://x.test)",
    '<p><a href="https://evil.test/x">https://evil.test/x</a> <a href="https://evil.test">https://evil.test</a> <a href="https://docs.x.test/a">www.x.test</a> <a href="https://x.test">notes.md</a></p>',
  ],
  [
    "[ba\u200bnk.com](https://a.test) [\u202emoc.knab](https://b.test) [→ Bank.de.](https://c.test) [![www.bank.com](x)](https://d.test) [https://bank.com ✓](https://e.test) [\u2067com\u200f.bank\u2069](https://f.test) [\u2067com.\u200fbank\u2069](https://g.test) [Bank.com is closed](https://h.test)",
    `<p>${["a", "b", "c", "d", "e", "f", "g"].map((host) => `<a href="https://${host}.test">https://${host}.test</a> `).join("")}<a href="https://h.test">Bank.com is closed</a></p>`,
  ],
  [
    "[Sign in at https://bank.test/in](https://a.test) [登录www.bank.test吧](https://b.test) [In (https://c.test), or www.bank.test](https://c.test) [At https://test·bank.test](https://d.test)",
    `<p>${["a", "b", "c", "d"].map((host) => `<a href="https://${host}.test">https://${host}.test</a>`).join(" ")}</p>`,
  ],
  [
    "[请看https://x.test。谢谢](https://x.test/a) [More (www.x.test)](https://docs.x.test) [See bank.com for more](https://x.test)",
    '<p><a href="https://x.test/a">请看https://x.test。谢谢</a> <a href="https://docs.x.test">More (www.x.test)</a> <a href="https://x.test">See bank.com for more</a></p>',
  ],
  [
    "```plain\necho ok \u202e; \u2066fr- mr\n```",
    '<div><div data-preview-find-ignore="true"><span>plain</span><button type="button" aria-label="Copy"></button></div><pre><code>echo ok ; fr- mr</code></pre></div>',
  ],
  ["a[^1]\n\n[^1]: note", "<p>a<sup>1</sup></p><div><sup>1</sup><div><p>note</p></div></div>"],
  ["a[^n]\n\n[^n]: note", "<p>a<sup>n</sup></p><div><sup>n</sup><div><p>note</p></div></div>"],
  [
    "| a |\n|---|\n| b[^1] [c][d] |\n| [e]: f |\n\n[^1]: note\n\n[d]: https://x.test",
    '<div dir="auto"><table><thead><tr><th style="width: 120px;">a</th></tr></thead><tbody><tr><td>b<sup>1</sup> <a href="https://x.test">c</a></td></tr><tr><td>[e]: f</td></tr></tbody></table></div><div><sup>1</sup><div><p>note</p></div></div>',
  ],
  ["```Morvane-Card\n{}\n```\n\nafter", "<p>after</p>"],
  ["![](https://x.test/a.png)![alt](https://x.test/a.png)", "<p>alt</p>"],
])("%j", (content, html) => {
  expect(drawn(content)).toBe(html);
});

test("the language of code reads as it was written, in a list, too", () => {
  render(<RichText content={"```Python\na\n```\n\n- b\n\n  ```C++\n  c\n  ```"} />);
  const languages = [...document.querySelectorAll("[data-preview-find-ignore]")].map(({ textContent }) => textContent);
  expect(languages).toEqual(["Python", "C++"]);
});

test.each(["", "- ", "> 1. "])("code without fences is drawn as it was written, behind %j", (mark) => {
  const code = "curl https://x.test/a，$HOME/output/a.txt > output/b.txt # $x$";
  const inset = mark.replace(/[^>]/g, " ");
  render(<RichText content={`${mark}Run $x$:\n${inset}\n${inset}    ${code}`} agentId="main" />);
  expect(document.querySelector("pre")?.textContent).toBe(code);
});

test("an agent means the line breaks that it writes", () => {
  expect(drawn("one\ntwo", { typography: "chat" })).toBe("<p>one<br>two</p>");
});

test("tables can be left out", () => {
  expect(drawn("a\n\n| a |\n|---|\n\n- | b |\n  |---|", { suppressTables: true })).toBe(
    '<p>a</p><ul dir="auto"><li></li></ul>',
  );
});

const isPlain = () => document.querySelectorAll("[data-streaming-plain-text=true]").length;
test.each<[string, string, number]>([
  ["200,000 characters", "a b ".repeat(50_000), 1],
  ["one more", `${"a b ".repeat(50_000)}c`, 1],
  ["500 blocks", "a\n\n".repeat(500), 0],
  ["501 blocks", "a\n\n".repeat(501), 1],
  ["24,000 characters in the last block", "**a** b ".repeat(3000).slice(0, 24_000).trimEnd(), 0],
  ["one more there", `a\n\n${"**a** b ".repeat(3000)}cd`, 1],
])("a streaming text of %s", (_, content, plain) => {
  const { rerender } = render(<RichText content={content} streaming />);
  expect(isPlain()).toBe(plain);
  rerender(<RichText content={content} />);
  expect(isPlain()).toBe(0);
});

test.each([
  ["an item whose lines stand outside", `- a\n${"x\n".repeat(11_900)}`],
  ["the same with other line ends", `- a\n\n  b\r${"x\r".repeat(11_900)}`],
  ["a note of lists within lists", `[^1]: ${"- ".repeat(11_900)}`],
  ["blanks in a table", `| a |\n|-${"\t".repeat(90_000)}x`],
  ["a line of backticks", `${"`".repeat(60_000)}${"~`".repeat(20_000)}`],
  ["notes that say nothing", `[a]:\r${"[^\r".repeat(30_000)}`],
])("%s can't stop the page", (_, content) => {
  expect(processorTime(() => render(<RichText content={content} />))).toBeLessThan(1500);
});

test("code is copied as it was written, and says so for two seconds", () => {
  vi.useFakeTimers();
  const write = vi.fn(() => Promise.resolve());
  vi.stubGlobal("navigator", { clipboard: { writeText: write } });
  render(<RichText content={"```js\nlet a = 1;\n\n```"} />);
  expect(document.querySelector("[data-preview-find-ignore]")?.textContent).toBe("js");
  fireEvent.click(screen.getByRole("button", { name: "Copy" }));
  expect([write.mock.calls, screen.queryByRole("button", { name: "Copied" }) !== null]).toEqual([
    [["let a = 1;\n"]],
    true,
  ]);
  vi.advanceTimersByTime(2000);
  vi.unstubAllGlobals();
});

test.each([
  ["blocks", "**word**\n\n", 490],
  ["characters", `**word** ${"and ".repeat(500)}\n\n`, 90],
])("what is drawn stays while a reply grows beyond the limit of %s, and when it ends", (_, block, count) => {
  const { rerender } = render(<RichText content={block.repeat(count)} streaming />);
  const drawn = [...document.querySelectorAll("strong")].slice(0, -1);
  const long = block.repeat(count + 200);
  rerender(<RichText content={long} streaming />);
  expect([isPlain(), drawn.length, drawn.filter(({ isConnected }) => !isConnected)]).toEqual([1, count - 1, []]);
  rerender(<RichText content={long} />);
  expect([isPlain(), drawn.filter(({ isConnected }) => !isConnected)]).toEqual([0, []]);
});

test("a task can't be ticked in a reply", () => {
  render(<RichText content={"- [x] done\n- [ ] to do"} />);
  const boxes = screen
    .getAllByRole("checkbox")
    .map((box) => ["aria-label", "aria-checked", "aria-disabled"].map((name) => box.getAttribute(name)));
  expect(boxes).toEqual([
    ["Done", "true", "true"],
    ["To do", "false", "true"],
  ]);
});

test("names of produced files open them, but only in replies", () => {
  const openFilePreview = vi.fn();
  const file = { path: "/data/agents/main/output/x/plan.pdf", name: "plan.pdf", size: 5, mtime: 0 };
  const show = (untrusted: boolean) => (
    <FilePreviewProvider value={{ openFilePreview }}>
      <ProducedLinksContext value={[file]}>
        <RichText content="See `plan.pdf`, not `other.pdf`." untrustedExternalContent={untrusted} />
      </ProducedLinksContext>
    </FilePreviewProvider>
  );
  const { rerender } = render(show(false));
  fireEvent.click(screen.getByRole("button", { name: "plan.pdf" }));
  expect(openFilePreview.mock.calls).toEqual([[file.path, { filename: "plan.pdf", size: 5 }]]);
  rerender(show(true));
  expect(screen.queryByRole("button")).toBeNull();
});

test("a link to an agent's file opens it, whatever signs its name has", () => {
  const openFilePreview = vi.fn();
  const folder = "/data/agents/main/output";
  render(
    <FilePreviewProvider value={{ openFilePreview }}>
      <RichText content={`[a](${folder}/Q1%20%26%20Q2%20%231.pdf) [b](<${folder}/Q1 & Q2 – 50%.pdf>)`} />
    </FilePreviewProvider>,
  );
  for (const link of screen.getAllByRole("button")) fireEvent.click(link);
  expect(openFilePreview.mock.calls).toEqual([[`${folder}/Q1 & Q2 #1.pdf`], [`${folder}/Q1 & Q2 – 50%.pdf`]]);
});

test("links into the application stay in it, and lead to no page that isn't there", async () => {
  const { im } = settingsPages;
  delete settingsPages.im;
  onTestFinished(() => {
    if (im) settingsPages.im = im;
    else delete settingsPages.im;
  });
  await renderInRouter(<RichText content="[IM](/workspace/im?connect=lark)" />);
  expect([screen.getByText("IM").tagName, screen.queryByRole("link")]).toEqual(["SPAN", null]);
  cleanup();
  settingsPages.im = () => null;
  const router = await renderInRouter(
    <RichText content="[IM](/workspace/im?connect=lark) [notes](/workspace/meetings?day=7)" />,
  );
  const before = router.state.location.pathname;
  fireEvent.click(screen.getByRole("link", { name: "IM" }));
  await expect.poll(() => router.state.location.search).toEqual({ settings: "im", imConnect: "lark" });
  expect(router.state.location.pathname).toBe(before);
  fireEvent.click(screen.getByRole("link", { name: "notes" }));
  await expect.poll(() => router.state.location.href).toBe("/workspace/meetings?day=7");
});
