import { expect, test } from "vitest";
import { deviceForTest } from "#test/support/device-for-test.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";

type Client = Awaited<ReturnType<typeof deviceForTest>>;

const basic = (password: string) => ({ authorization: `Basic ${Buffer.from(`robin:${password}`).toString("base64")}` });

async function newPassword(client: Client, more: object = {}) {
  const { data } = await client.ask("POST", "/api/v1/dav/credentials", { label: "Notes", ...more });
  return data as { id: number; password: string };
}

/** A request of a program that has a password, and the status of its answer. */
const asProgram = (client: Client, password: string) => {
  const send = (method: string, path: string, body?: string, headers: Record<string, string> = {}) =>
    client.fetch(method, `/dav${path}`, body, { ...basic(password), ...headers });
  const status = async (...request: Parameters<typeof send>) => (await send(...request)).status;
  return { send, status };
};

test("a program with a password lists, reads, writes, moves and deletes in the user's files", async () => {
  const files = temporaryFolder();
  const client = await deviceForTest({
    files,
    scenario: { name: "x", turns: [], files: { "/data/user/old.md": "old" } },
  });
  const { send, status } = asProgram(client, (await newPassword(client)).password);
  const options = await send("OPTIONS", "/");
  expect([options.status, options.headers.get("dav")]).toEqual([204, "1"]);
  expect(await status("MKCOL", "/Vault")).toBe(201);
  expect(await status("PUT", "/Vault/%E8%8C%B6%20%26%20tea.md", "# Tea")).toBe(201);
  expect(await status("PUT", "/Nowhere/a.md", "a")).toBe(409);
  const listed = await (await send("PROPFIND", "/Vault", undefined, { depth: "1" })).text();
  expect([...listed.matchAll(/<href>(.*?)<\/href>/g)].map(([, href]) => href)).toEqual([
    "/dav/Vault/",
    "/dav/Vault/%E8%8C%B6%20%26%20tea.md",
  ]);
  expect(listed).toContain("<displayname>茶 &#38; tea.md</displayname>");
  expect(listed).toContain("<getcontentlength>5</getcontentlength>");

  const to = (destination: string, overwrite = "T") => ({ destination: `http://device/dav${destination}`, overwrite });
  expect(await status("COPY", "/old.md", undefined, to("/Vault/new.md"))).toBe(201);
  expect(await status("MOVE", "/old.md", undefined, to("/Vault/new.md", "F"))).toBe(412);
  expect(await status("MOVE", "/Vault", undefined, to("/Vault/inside"))).toBe(403);
  expect(await status("MOVE", "/Vault", undefined, to("/Notes"))).toBe(201);
  expect(await (await send("GET", "/Notes/new.md")).text()).toBe("old");
  expect([await status("DELETE", "/Notes"), await status("GET", "/Notes/new.md")]).toEqual([204, 404]);
  expect([await status("GET", "/../agents"), await status("GET", "/..%2f..%2fagents")]).toEqual([404, 400]);
  expect((await client.fetch("GET", "/dav/old.md")).status).toBe(200);
});

test("of two that write the same version one is refused, and what a writer notes stays with that version", async () => {
  const files = temporaryFolder();
  const client = await deviceForTest({ files });
  const { password } = await newPassword(client);
  const { send, status } = asProgram(client, password);
  const note = { "x-morvane-trace-day": "2026-12-01" };
  const first = await send("PUT", "/day.md", "one", { "if-none-match": "*", ...note });
  const tag = first.headers.get("etag") ?? "";
  expect(await status("PUT", "/day.md", "two", { "if-none-match": "*" })).toBe(412);
  const both = await Promise.all(
    ["A", "B"].map((text) => status("PUT", "/day.md", text, { "if-match": tag, ...note })),
  );
  expect(both.toSorted((a, b) => a - b)).toEqual([204, 412]);

  const again = asProgram(await deviceForTest({ files }), password);
  const read = await again.send("HEAD", "/day.md");
  expect([read.status, read.headers.get("x-morvane-trace-day")]).toEqual([200, "2026-12-01"]);
  await again.send("PUT", "/day.md", "without a note");
  expect((await again.send("HEAD", "/day.md")).headers.get("x-morvane-trace-day")).toBeNull();
});

test("a password that was revoked opens nothing, nor does any while the folder isn't shared", async () => {
  const client = await deviceForTest({ files: temporaryFolder() });
  const [kept, gone] = [await newPassword(client), await newPassword(client, { password: "chosen" })];
  expect(await asProgram(client, "chosen").status("PROPFIND", "/", undefined, { depth: "0" })).toBe(207);
  await client.ask("DELETE", `/api/v1/dav/credentials/${gone.id}`);
  expect(await asProgram(client, "chosen").status("GET", "/")).toBe(401);
  expect(await asProgram(client, "").status("GET", "/")).toBe(401);
  const put = (enabled: boolean, more = {}) => client.ask("PUT", "/api/v1/dav/state", { enabled, ...more });
  await put(false);
  expect((await put(true, { only_if_not_user_disabled: true })).data).toEqual({ enabled: false, running: false });
  expect(await asProgram(client, kept.password).status("OPTIONS", "/")).toBe(403);
  expect((await put(true)).data).toEqual({ enabled: true, running: true });
  expect(await asProgram(client, kept.password).status("OPTIONS", "/")).toBe(204);
});
