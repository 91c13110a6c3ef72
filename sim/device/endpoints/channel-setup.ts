import { randomUUID } from "node:crypto";
import { count, filledText, flag, optional, record } from "#shared/readers.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { onboardingOf } from "../messengers/sessions.ts";
import { notFound, ok, refusal } from "../replies.ts";

type Reservation = { id: string; chat: string; holder: string; endsAt: number };
const RESERVED_MS = 600_000;
const HELD_BY_OTHERS = 95038;

/** Chats that are held for a channel which is being set up, by their reservation's id. */
const held = keptFor(() => ({ reservations: new Map<string, Reservation>() }));

const RESERVATION = "/api/v1/channel/chat-reservation";
const setup = "/api/v1/channel/:channel/onboarding";
const session = record({ session_id: filledText(200) });
const chat = { kind: filledText(200), conversation_id: filledText(400) };

export const channelSetupEndpoints: Endpoint[] = [
  endpoint(
    "POST",
    RESERVATION,
    record({ ...chat, agent_id: filledText(200), holder_token: filledText(400) }),
    ({ body }, device) => {
      const { reservations } = held(device);
      if (!device.clientAccess) return notFound("not found");
      const now = device.world.now();
      const key = `${body.kind} ${body.conversation_id} ${body.agent_id}`;
      const standing = [...reservations.values()].find((one) => one.chat === key && one.endsAt > now);
      if (standing && standing.holder !== body.holder_token)
        return refusal(409, "the chat is reserved already", { code: HELD_BY_OTHERS });
      const id = standing?.id ?? `res-${randomUUID()}`;
      const endsAt = now + RESERVED_MS;
      reservations.set(id, { id, chat: key, holder: body.holder_token, endsAt });
      return ok({ reservation_id: id, expires_at: Math.floor(endsAt / 1000) });
    },
  ),
  endpoint("DELETE", RESERVATION, record({ ...chat, reservation_id: filledText(200) }), ({ body }, device) =>
    held(device).reservations.delete(body.reservation_id) ? ok() : notFound("no such reservation"),
  ),
  endpoint(
    "POST",
    `${setup}/start`,
    record({
      reservation_id: optional(filledText(200)),
      agent_id: optional(filledText(200)),
      domain: optional(filledText(20)),
      channel_id: optional(count),
      expected_absent: optional(flag),
      expected_revision: optional(count),
      bot_token: optional(filledText(4096)),
      app_token: optional(filledText(4096)),
    }),
    ({ params, body }, device) => onboardingOf(device).start(params.channel, body),
  ),
  endpoint("POST", `${setup}/poll`, session, ({ body }, device) => onboardingOf(device).poll(body.session_id)),
  endpoint("POST", `${setup}/cancel`, session, ({ body }, device) => onboardingOf(device).cancel(body.session_id)),
];
