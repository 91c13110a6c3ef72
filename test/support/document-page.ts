import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { BrowserContextOptions } from "playwright-core";
import { chatPage } from "./chat-page.ts";
import { temporaryFolder } from "./temporary-folder.ts";

const FOLDER = "/data/agents/main/output/documents";

/** A conversation whose answer brought these files. `show` opens one of them beside it. */
export async function documentPage(files: Record<string, string | Uint8Array>, options: BrowserContextOptions = {}) {
  const keep = temporaryFolder();
  const named = Object.keys(files).filter((name) => !name.includes("/"));
  const make = named.map((name) => ({ path: `${FOLDER}/${name}`, size: files[name]!.length }));
  const sessions = [
    {
      agent: "main",
      id: "morvane:u1:main:files",
      title: "Files",
      turns: [{ user: "Show me", steps: [{ say: "Here." }, { make }] }],
    },
  ];
  const chat = await chatPage({ sessions }, options, { keep });
  const { page, home } = chat;
  const placeOf = (name: string) => join(keep, "files", home.devices[0]!.sn, FOLDER, name);
  const write = async (name: string, content: string | Uint8Array) => {
    await mkdir(dirname(placeOf(name)), { recursive: true });
    await writeFile(placeOf(name), content);
  };
  for (const [name, content] of Object.entries(files)) await write(name, content);
  // The place of that name in the rail is folded away.
  await page.getByText("Files", { exact: true }).filter({ visible: true }).first().click();
  const beside = page.locator("[data-right-workspace]");
  /** The file as it stands beside the chat. */
  const show = async (name: string) => {
    const folded = page.locator("[data-testid=produced-files-toggle][aria-expanded=false]");
    const file = page.getByRole("button", { name }).first();
    // The conversation may still be on its way.
    await file.or(folded).first().waitFor();
    if (await folded.count()) await folded.click();
    await file.click();
    const preview = beside.locator("section[data-file-preview-root]", { has: page.getByRole("heading", { name }) });
    await preview.waitFor();
    return preview;
  };
  return { ...chat, beside, show, write, placeOf, folder: FOLDER };
}
