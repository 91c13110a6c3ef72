import type { SimulatedCloud } from "../cloud/start.ts";
import type { Steerable } from "../control/control.ts";
import type { PhonePart } from "./parts.ts";

const CODE = /^device:(\w+):(.+)$/;

/** The device that somebody resets, in place of one that is new. */
const spareOf = ({ devices }: Steerable) => devices[1];

function wishIn(text: string, { clouds }: Steerable): { cloud: SimulatedCloud; account: string } | undefined {
  const [, region, account] = CODE.exec(text) ?? [];
  const cloud = clouds.find((one) => one.region === region);
  return cloud && account && cloud.account(account) ? { cloud, account } : undefined;
}

/** Gives an account without a device its first one, as when somebody unpacks it and sets it up. */
export const newDevice: PhonePart = {
  name: "Morvane Tolv",
  reads: (text, home) => {
    const wish = wishIn(text, home);
    const spare = spareOf(home);
    if (!wish || !spare) return undefined;
    return {
      title: `Set up a device for ${wish.account}?`,
      text: `There is no new one here, so “${spare.name}” is reset and leaves the account that has it.`,
      choices: [{ label: "Set it up", how: "bind" }],
    };
  },
  answers: async (text, _how, home) => {
    const wish = wishIn(text, home);
    const spare = spareOf(home);
    if (!wish || !spare) return { title: "That didn’t work", text: "The account or the device is gone." };
    // Who unpacks it has it beside them.
    spare.lan = true;
    await spare.settled();
    const { sn, host, port } = spare;
    for (const cloud of home.clouds) cloud.reportDevice({ ...cloud.reported(sn), sn, lanIp: host, port });
    wish.cloud.unbind(sn);
    wish.cloud.bind(wish.account, sn);
    wish.cloud.changed();
    Object.assign(spare.guide, { isNew: true, session: undefined });
    return { title: "Done", text: `“${spare.name}” belongs to ${wish.account} now.` };
  },
  shelf: ({ clouds }) =>
    clouds.flatMap(({ region, withoutDevices }) =>
      withoutDevices().map((account) => ({
        text: `device:${region}:${account}`,
        label: `Set up a device for ${account}`,
      })),
    ),
};
