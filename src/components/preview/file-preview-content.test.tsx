import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { withMethods } from "#src/services/local-server/client.ts";
import { clientForTest } from "#test/support/device-client.ts";
import { until } from "#test/support/until.ts";
import { FilePreviewContent } from "./file-preview-content.tsx";
import { resolveKind } from "./resolve-kind.ts";

afterEach(cleanup);

test.each([
  ["notes.md", 10, "markdown"],
  ["chart.HTML", 4, "page"],
  ["Makefile", 10, "text"],
  ["main.ts", 10, "text"],
  ["main.ts", 2, "video"],
  ["IMG_1.HEIC", 10, "image"],
  // The device has looked inside.
  ["scan.tiff", 1, "image"],
  ["song.flac", undefined, "audio"],
  ["report.PDF", 4, "pdf"],
  ["letter.docx", undefined, "docx"],
  ["costs.xlsx", 10, "workbook"],
  ["costs.csv", 4, "table"],
  ["talk.pptx", undefined, "deck"],
  ["letter.doc", 4, undefined],
  ["all.zip", 5, undefined],
])("%s of type %s is shown as %s", (filename, fileType, kind) => {
  expect(resolveKind({ filename, fileType })).toBe(kind);
});

test("a text is read, a failure can be tried again, and what proves to be no text is offered as a download", async () => {
  const { client, device, files } = await clientForTest();
  await writeFile(join(files, "notes.md"), `# Garden\n\nWater the *roses*.${"\n\nAnd wait.".repeat(10_000)}`);
  await writeFile(join(files, "skill.md"), "---\nname: boiler\ntags: [heat]\n---\n# Boiler\n");
  await writeFile(join(files, "letter.md"), "---\nDate: 12 May\n\n## Dear Mia\n\n---\nBye");
  await writeFile(join(files, "data"), "PK\0\x01");
  await writeFile(join(files, "none.txt"), "");
  const show = (filename: string) => (
    <FilePreviewContent client={client} path={`/${filename}`} filename={filename} size={28} />
  );

  device.fail("GET /api/v1/file/view", { status: 500 });
  const { rerender } = render(show("notes.md"));
  fireEvent.click(await screen.findByRole("button", { name: "Try again" }));
  expect((await screen.findByRole("heading", { name: "Garden" })).tagName).toBe("H1");
  expect(screen.getByRole("button", { name: "Download" })).toBeDefined();

  // What programs note above a text is no heading of it.
  rerender(show("skill.md"));
  await screen.findByRole("heading", { name: "Boiler" });
  expect(screen.getAllByRole("heading").map(({ textContent }) => textContent)).toEqual(["skill.md", "Boiler"]);
  rerender(show("letter.md"));
  await screen.findByRole("heading", { name: "Dear Mia" });
  rerender(show("data"));
  await screen.findByText("This kind of file can’t be shown here");
  rerender(show("none.txt"));
  await screen.findByText("This file is empty.");
  rerender(show("gone.txt"));
  await screen.findByText("The file isn’t on your device any more.");
});

test("a file that has changed is read anew, one of which only more becomes known isn't", async () => {
  const { client, files, asked } = await clientForTest();
  const show = (version: { size?: number; contentVersion?: number; madeAt?: number }) => (
    <FilePreviewContent client={client} path="/plan.txt" filename="plan.txt" {...version} />
  );
  await writeFile(join(files, "plan.txt"), "Leave at 8.");
  const { rerender } = render(show({ size: 0 }));
  await screen.findByText("Leave at 8.");
  rerender(show({ size: 11, contentVersion: 1 }));
  await screen.findByText("Leave at 8.");
  expect(asked()).toHaveLength(1);
  await writeFile(join(files, "plan.txt"), "Leave at 9.");
  rerender(show({ size: 11, contentVersion: 2 }));
  await screen.findByText("Leave at 9.");
  // Now an agent changes it, too.
  await writeFile(join(files, "plan.txt"), "Leave at 7.");
  rerender(show({ size: 11, contentVersion: 2, madeAt: 3000 }));
  await screen.findByText("Leave at 7.");
});

test("a recording is left alone when the way to its device changes, and goes on over the new one when it must", async () => {
  const { client, files } = await clientForTest();
  await writeFile(join(files, "talk.mp3"), "sound");
  const show = (way: typeof client) => <FilePreviewContent client={way} path="/talk.mp3" filename="talk.mp3" />;
  const { container, rerender } = render(show(client));
  const first = await until(() => container.querySelector("audio"));
  const address = first.src;
  const getPlayUrl = (path: string) => `${client.getPlayUrl(path)}&way=other`;
  const other = withMethods(client, { baseUrl: "http://other", getPlayUrl });
  rerender(show(other));
  // Another address would be there by now.
  await act(() => other.ensureAuth());
  expect(container.querySelector("audio")).toBe(first);
  expect(first.src).toBe(address);
  fireEvent.error(first);
  await until(() => first.src.endsWith("&way=other"));
});

test("without a bar of its own, a text names itself, with the time at which it was made as far as that is known", async () => {
  const { client, files } = await clientForTest();
  await writeFile(join(files, "plan.txt"), "Leave at 8.");
  const show = (createdAt: number) => (
    <FilePreviewContent bare client={client} path="/plan.txt" filename="plan.txt" size={11} createdAt={createdAt} />
  );
  const { container, rerender } = render(show(1_780_000_000));
  await screen.findByText("Leave at 8.");
  const time = () => container.querySelector("time");
  expect(time()?.dateTime).toBe("2026-05-28T20:26:40.000Z");
  for (const unknown of [0, -1, Number.NaN]) {
    rerender(show(unknown));
    expect([time(), screen.getByText("11 B").textContent]).toEqual([null, "11 B"]);
  }
});
