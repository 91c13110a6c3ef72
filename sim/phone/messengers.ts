import type { Steerable } from "../control/control.ts";
import type { Channel, Key } from "../device/messengers/store.ts";
import type { PhonePart } from "./parts.ts";

const PREFIX = "messenger:";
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
        text: `It is ${found.channel.status}.`,
        choices: Object.entries(KEYS).map(([how, { label }]) => ({ how, label })),
      }
    );
  },
  answers: (text, how, home) => {
    const found = findChannel(text, home);
    const choice = KEYS[how];
    if (found && choice) found.device.messengers.takeKey(found.channel.id, choice.key);
    return { title: "Done", text: found ? `It is ${found.channel.status} now.` : "It is gone." };
  },
};
