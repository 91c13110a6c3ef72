import type { Steerable } from "../control/control.ts";
import type { Channel, Key } from "../device/messengers/store.ts";
import type { PhonePart } from "./parts.ts";

const PREFIX = "messenger:";
const READ = "read";
const WRITE = "write";
const KEYS: Record<string, { label: string; key: Key }> = {
  take: { label: "Take its key away", key: "revoked" },
  limit: { label: "Ask it to pause", key: "limited" },
  give: { label: "Let it in again", key: "valid" },
};

const findChannel = (text: string, { devices }: Steerable) => {
  if (!text.startsWith(PREFIX)) return undefined;
  const [sn, id] = text.slice(PREFIX.length).split(":");
  const device = devices.find((known) => known.sn === sn);
  const channel = device?.messengers.find(Number(id));
  return device && channel && { device, channel };
};

/** What the bot has said last, such as the code with which it gets to know its owner. */
const lastWordOf = ({ id }: Channel, { messengers: { events } }: Steerable["devices"][number]) => {
  const said = events.get(id)?.findLast(({ kind, direction }) => kind === "pairing" && direction === "out");
  return said ? ` The bot says: ${said.payload}` : "";
};

const titleOf = ({ kind, name }: Channel) => `${name} on ${kind}`;

/** The messengers as their makers run them: they decide which bots are let in. */
export const messengers: PhonePart = {
  name: "Messengers",
  shelf: ({ devices }) =>
    devices.flatMap(({ sn, name, messengers: { channels } }) =>
      channels.map((channel) => ({ text: `${PREFIX}${sn}:${channel.id}`, label: `${titleOf(channel)} (${name})` })),
    ),
  reads: (text, home) => {
    const found = findChannel(text, home);
    return (
      found && {
        title: titleOf(found.channel),
        text: `It is ${found.channel.status}.${lastWordOf(found.channel, found.device)}`,
        choices: [
          { how: WRITE, label: "Write to it" },
          ...(found.device.dataAccess.running.includes(found.channel.id)
            ? [{ how: READ, label: "Let it read your documents" }]
            : []),
          ...Object.entries(KEYS)
            .filter(([, { key }]) => key !== (found.device.messengers.keys.get(found.channel.id) ?? "valid"))
            .map(([how, { label }]) => ({ how, label })),
        ],
      }
    );
  },
  answers: (text, how, home) => {
    const found = findChannel(text, home);
    const choice = KEYS[how];
    if (found && how === WRITE) {
      if (!found.device.messengers.hear(found.channel, "Hello"))
        return {
          title: "Not delivered",
          text: "The messenger doesn’t know yet where to bring it. Go on at the computer.",
        };
      const answer = found.channel.paired_owner
        ? "You are on speaking terms now."
        : "It has heard you, and doesn’t know yet who you are.";
      return { title: "Sent", text: `${answer}${lastWordOf(found.channel, found.device)}` };
    }
    if (found && how === READ) found.device.dataAccess.answer(found.channel.id, true);
    if (found && choice) found.device.messengers.takeKey(found.channel.id, choice.key);
    return { title: "Done", text: found ? `It is ${found.channel.status} now.` : "It is gone." };
  },
};

const ANSWERS = { allow: "Allow", refuse: "Refuse", expire: "Let it expire" } as const;
const isAnswer = (how: string): how is keyof typeof ANSWERS => Object.hasOwn(ANSWERS, how);

const findSession = (text: string, { devices }: Steerable) => {
  for (const device of devices) {
    const session = device.onboarding.byCode(text);
    if (session) return { device, session };
  }
  return undefined;
};

/** Scans the codes with which a messenger is connected. */
export const messengerScan: PhonePart = {
  name: "Messengers",
  reads: (text, home) => {
    const found = findSession(text, home);
    return (
      found && {
        title: `Let ${found.device.name} answer on ${found.session.domain ?? found.session.kind}?`,
        text: "The agent gets a bot of its own there.",
        choices: Object.entries(ANSWERS).map(([how, label]) => ({ how, label })),
      }
    );
  },
  answers: (text, how, home) => {
    const found = findSession(text, home);
    if (found && isAnswer(how)) found.device.onboarding.answer(found.session, how);
    return { title: found ? "Done" : "This code has run out", text: `You can go back to the computer.` };
  },
};
