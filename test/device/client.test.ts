import { expect, test } from "vitest";
import { places } from "../support/places.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

test.each(["a plain browser", "the desktop application"] as const)(
  "%s talks with a device: calls, uploads, long operations, windows of a file, the chat's socket",
  async (place) => {
    const { home, open } = await places[place]("test/device/client-page.ts", { keep: temporaryFolder() });
    const page = await open();
    await page.waitForFunction(() => "devices" in globalThis);
    const [device] = home.devices;
    const account = home.ready.accounts.find(({ region }) => region === "Global");
    const seen = await page.evaluate(
      async ([identifier = "", password = "", address = "", sn = "", key = ""]) => {
        await devices.loginWithAuthProxy(identifier, password);
        devices.expectIdentity(sn, key);
        const client = devices.createLocalServerClient(address, sn);
        const sessions = await client.listAllChatSessions();
        const { path } = await client.uploadFile("/", new File(["Grüße"], "a.txt"));
        const film = await client.uploadFile("/", new File([new Uint8Array(30_000_000)], "film.mp4"));
        const reports: unknown[] = [];
        const start = await client.getFileContent(path, {
          range: { offset: 0, length: 3 },
          onRange: (report) => reports.push(report),
        });
        const steps: unknown[] = [];
        const end = await client.deleteFile([path], { onProgress: (step) => steps.push(step) });
        const socket = new WebSocket(await client.buildChatWsUrl("main", sessions[0]?.id));
        const first = await new Promise<MessageEvent>((resolve) => socket.addEventListener("message", resolve));
        socket.close();
        return {
          count: sessions.length,
          film,
          start,
          reports,
          steps,
          end,
          first: JSON.parse(String(first.data)) as unknown,
        };
      },
      [
        account?.identifier,
        account?.password,
        `http://${device?.host}:${device?.port}`,
        device?.sn,
        device?.identityKey,
      ],
    );
    expect(seen).toMatchObject({
      film: { filename: "film.mp4", size: 30_000_000 },
      start: "Gr",
      reports: [{ nextOffset: 2, complete: false, rangeIgnored: false }],
      steps: [{ deleted_files: 1 }],
      end: { deleted_files: 1, skipped_files: 0 },
      first: { type: "capabilities" },
    });
    expect(seen.count).toBeGreaterThan(0);
  },
);
