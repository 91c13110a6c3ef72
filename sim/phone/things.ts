import type { Steerable } from "../control/control.ts";
import type { PhonePart } from "./parts.ts";

const SPEAKER = /^morvane-voice-terminal:\/\/pair\/v1\?code=(vp_[0-9a-f]+)/;
const LABELS = "labels at home";

const speakerOf = (text: string, { devices }: Steerable) => {
  const code = SPEAKER.exec(text)?.[1];
  const device = code === undefined ? undefined : devices.find(({ things }) => things.isPairing(code));
  return code !== undefined && device ? { code, device } : undefined;
};

/** A speaker reads its code with a camera of its own, for which the phone stands in. */
export const speaker: PhonePart = {
  name: "Speaker",
  reads: (text, home) => {
    if (!SPEAKER.test(text)) return undefined;
    const found = speakerOf(text, home);
    return found
      ? {
          title: `Connect the kitchen speaker with ${found.device.name}?`,
          text: "It has read the code.",
          choices: [{ label: "Connect", how: "pair" }],
        }
      : { title: "This code has run out", text: "Ask for a new one on the computer." };
  },
  answers: (text, _how, home) => {
    const found = speakerOf(text, home);
    const isPaired = found?.device.things.pair(found.code, "Kitchen speaker", home.world.now()) ?? false;
    return isPaired
      ? { title: "Connected", text: "You can go back to the computer." }
      : { title: "This code has run out", text: "Ask for a new one on the computer." };
  },
};

/** Passwords of things at home stand on the things themselves. */
export const labels: PhonePart = {
  name: "Labels",
  shelf: () => [{ text: LABELS, label: "What the labels of cameras and printers say" }],
  reads: (text, { devices }) => {
    if (text !== LABELS) return undefined;
    const all = devices[0]?.things.labels() ?? [];
    return {
      title: "Labels at home",
      text: all
        .map(({ name, kind, address, secrets }) => `${name} (${kind}): ${address}, ${secrets || "no password"}`)
        .join(". "),
    };
  },
};
