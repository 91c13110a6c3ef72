import { finite, isRecord, matching, readJson, record } from "#shared/readers.ts";
import { snKey } from "#shared/device-serial.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";

/*
 * A channel that is made in a chat belongs to that chat from its first moment on, or it would show up among the others.
 * So the device holds a place for it while it is made. The page keeps the token with which it holds the place, so that it
 * has the same place after a reload.
 */

const PREFIX = "morvane_im_holder:";
const LONGEST_MS = 15 * 60_000;
const holder = record({ t: matching(/^[\w-]{16,128}$/), c: finite });

type Place = { conversationId: string; agentId: string; kind: string };
export type HeldPlace = Place & { client: LocalServerClient; reservationId: string };

const keyOf = (sn: string, { conversationId, kind, agentId }: Place) =>
  `${PREFIX}${snKey(sn)}:${conversationId}:${kind}:${agentId}`;

/** Without storage a reload can't claim the place again; it is held all the same. */
function holderToken(key: string): string {
  try {
    for (const old of Object.keys(sessionStorage).filter((name) => name.startsWith(PREFIX))) {
      const known = readJson(sessionStorage.getItem(old) ?? "", holder);
      if (!known || known.c + LONGEST_MS < Date.now()) sessionStorage.removeItem(old);
    }
    const token = readJson(sessionStorage.getItem(key) ?? "", holder)?.t ?? crypto.randomUUID();
    sessionStorage.setItem(key, JSON.stringify({ t: token, c: Date.now() }));
    return token;
  } catch {
    return crypto.randomUUID();
  }
}

const forgetToken = (key: string): void => {
  try {
    sessionStorage.removeItem(key);
  } catch {
    // It was never kept.
  }
};

const HELD_BY_OTHERS = 95038;

/** Who holds each place now. The device gives the same one again to whoever comes back to it. */
const holders = new Map<string, HeldPlace>();

/** Undefined on an older device, where the channel has to be marked afterwards. */
export async function holdPlace(client: LocalServerClient, place: Place): Promise<HeldPlace | undefined> {
  const key = keyOf(client.deviceSn, place);
  const { agentId, kind, conversationId } = place;
  try {
    const held = await client.reserveChatCreatedChannel(agentId, kind, conversationId, holderToken(key));
    const own = { ...place, client, reservationId: held.reservation_id };
    holders.set(key, own);
    return own;
  } catch (error) {
    const isOld = httpStatusOf(error) === 404;
    if (isOld || (isRecord(error) && error["code"] === HELD_BY_OTHERS)) forgetToken(key);
    if (isOld) return undefined;
    throw error;
  }
}

/** What isn't given back ends by itself after ten minutes. What somebody else has taken over isn't this one's to give. */
export async function leavePlace(held: HeldPlace): Promise<void> {
  const { client, kind, conversationId, reservationId } = held;
  const key = keyOf(client.deviceSn, held);
  if (holders.get(key) !== held) return;
  try {
    await client.releaseChatCreatedReservation(kind, conversationId, reservationId);
    if (holders.get(key) !== held) return;
    holders.delete(key);
    forgetToken(key);
  } catch (error) {
    console.warn("[im-connect] the place in the chat wasn't given back", error instanceof Error ? error.name : "");
  }
}
