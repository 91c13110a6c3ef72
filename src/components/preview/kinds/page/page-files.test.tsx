import { expect, test } from "vitest";
import { parsePage } from "../../parse-page.ts";
import { constructOf } from "../reading/markdown-chunks.ts";
import {
  bringsScripts,
  resolveAssetViewUrl,
  rewriteCssUrls,
  rewriteHtmlAssetUrls,
  rewriteSrcSet,
} from "./page-files.ts";

const parsed = (html: string) => parsePage(html)!;
const found = (raw: string, folder = "/data/docs/my site#1/") => resolveAssetViewUrl(raw, folder, (path) => path);

test.each([
  ["img/a.png", "/data/docs/my site#1/img/a.png"],
  ["/img/a.png", "/data/docs/my site#1/img/a.png"],
  ["/data/pics/b.png", "/data/pics/b.png"],
  [" a%20b.png?x#y ", "/data/docs/my site#1/a b.png"],
  ["../c.png", "/data/docs/c.png"],
  ["https://example.com/a.png", undefined],
  ["//example.com/a.png", undefined],
  ["data:image/png;base64,AA", undefined],
  ["#top", undefined],
  ["%E0%A4%A", undefined],
  ["", undefined],
])("in a page of a folder, %j is %j", (raw, path) => {
  expect(found(raw)).toBe(path);
});

test("pictures and styles of a page get other addresses, its links and scripts keep theirs", () => {
  const html =
    '<img src="a.png" srcset="b.png 2x, https://x.y/c.png 3x"><a href="d.html">d</a><script src="e.js"></script>' +
    '<link rel="stylesheet" href="f.css"><p style="background: url(g.png)">x</p><style>@import "h.css"; p { color: red }</style>';
  const page = rewriteHtmlAssetUrls(parsed(html), "/s/page.html", (path) => `new:${path}`);
  expect(page).toMatch(/^<!doctype html>\n<html>/);
  for (const part of [
    'src="new:/s/a.png"',
    "new:/s/b.png 2x, https://x.y/c.png 3x",
    'href="d.html"',
    'src="e.js"',
    'href="new:/s/f.css"',
    "new:/s/g.png",
    '@import "new:/s/h.css"',
  ])
    expect(page).toContain(part);
  expect(rewriteCssUrls("a{b:url( 'x y.png' )}", (raw) => `<${raw}>`)).toBe('a{b:url("<x y.png>")}');
  expect(rewriteSrcSet("a.png", (raw) => `<${raw}>`)).toBe("<a.png>");
});

test.each([
  ["<script>draw()</script>", true],
  ['<p onclick="go()">x</p>', true],
  ['<script type="module">import "x"</script>', true],
  ['<script type="application/json">{}</script>', false],
  ['<script src="https://x.y/z.js"></script>', false],
  ["<p>script</p>", false],
])("whether %j runs: %s", (html, runs) => {
  expect(bringsScripts(parsed(html))).toBe(runs);
});

test("a page that an agent made takes no longer to read for being odd", () => {
  const begun = performance.now();
  for (const odd of ["a".repeat(300_000), `a${" ".repeat(300_000)}b`, ",".repeat(300_000), "a, ".repeat(10_000)])
    expect(rewriteSrcSet(odd, (raw) => raw)).toBe(odd);
  expect(constructOf(`-${" ".repeat(300_000)}|x`, "a|b")).toBeUndefined();
  expect(constructOf(`${"~".repeat(300_000)}\rx`, "")).toMatchObject({ kind: "fence" });
  expect(constructOf("| :-- | --: |", "|a|b|")).toMatchObject({ kind: "table" });
  expect(performance.now() - begun).toBeLessThan(20_000);
});
