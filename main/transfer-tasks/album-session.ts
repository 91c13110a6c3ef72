import type { Caller } from "#platform/shell.ts";
import type { RunContext } from "#shared/bridge/task-calls.ts";
import { constant, either, filledText, finite, optional, readJson, record } from "#shared/readers.ts";
import { sendLocalHttp } from "../device/local-http.ts";
import type { AlbumItem, AlbumSession } from "./album-uploads.ts";
import { RetryNotAppliedError } from "./task-errors.ts";
import { accountOf, type Around } from "./transfer-routes.ts";

const TIMEOUT_MS = 30_000;
const MOST_BYTES = 1024 * 1024;
/** A device answers the same to the same pictures again, so a lost answer is simply asked for once more. */
const TRIES = 3;
const confirmed = record({ code: optional(constant(200)), data: record({ id: either(filledText(64), finite) }) });

/** Lets pictures be added to albums for as long as the asking window and its account last. */
export function albumUploadSession(
  around: Around,
  caller: Caller,
  { deviceSn, accessToken }: RunContext,
  onAdded: (added: { deviceSn: string; albumId: number; sessionEpoch: number }) => void,
): AlbumSession {
  if (caller.window.role !== "main") throw new RetryNotAppliedError("album upload requires the main window");
  if (!deviceSn || !accessToken) throw new RetryNotAppliedError("album upload needs the device session");
  const scope = accountOf(around);
  const { ownerId, sessionEpoch } = scope;
  const over = new AbortController();
  const end = () => over.abort(new Error("album upload context changed"));
  const off = scope.subscribe(end);
  caller.page.life.add(() => {
    off();
    end();
  });

  async function addOnce(albumId: number, items: readonly AlbumItem[]): Promise<boolean> {
    const request = {
      deviceSn: deviceSn!,
      path: `/api/v1/album/${albumId}/items`,
      method: "POST",
      headers: { authorization: `Bearer ${accessToken}`, "content-type": "application/json" },
      body: JSON.stringify({ items }),
      timeoutMs: TIMEOUT_MS,
    };
    const lifetime = { isCurrent: () => scope.isCurrent() && !over.signal.aborted, signal: over.signal };
    const prepared = await around.native.prepareAlbumMembership(caller, request, lifetime);
    if (prepared.kind === "legacy") throw new Error("album membership requires a verified device route");
    try {
      const { method, headers, body, timeoutMs } = request;
      const send = { method, headers, body, timeoutMs, url: prepared.url, maxBytes: MOST_BYTES, freshConnection: true };
      const result = await sendLocalHttp(send, prepared.signal);
      prepared.assertCurrent();
      if (!result.ok) return false;
      if (result.status < 200 || result.status > 299) throw new Error(`HTTP ${result.status}`);
      if (String(readJson(result.body, confirmed)?.data.id) !== String(albumId))
        throw new Error("device did not confirm album membership");
      return true;
    } finally {
      prepared.dispose();
    }
  }

  return {
    ownerId,
    deviceSn,
    signal: over.signal,
    addItems: async (albumId, items) => {
      for (let tried = 0; tried < TRIES; tried++) if (await addOnce(albumId, items)) return;
      throw new Error("the device doesn't answer");
    },
    onAdded: (albumId) => onAdded({ deviceSn, albumId, sessionEpoch }),
  };
}
