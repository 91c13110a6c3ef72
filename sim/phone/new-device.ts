import type { SimulatedCloud } from "../cloud/start.ts";
import type { Steerable } from "../control/control.ts";
import type { PhonePart } from "./parts.ts";

const CODE = /^device:(\w+):([^:]+)(?::(\w+))?$/;

type Device = Steerable["devices"][number];
/** `isBack`: somebody brings a certain one back, which knows them. */
type Wish = { cloud: SimulatedCloud; account: string; device: Device; isTaken: boolean; isBack: boolean };

/** The device that somebody resets, in place of one that is new. */
const spareOf = ({ devices }: Steerable) => devices[1];
/** Those that were removed from every account, and stand at home. */
const withoutOwner = ({ devices, clouds }: Steerable) =>
  devices.filter(
    ({ sn, host }) => host && clouds.every((cloud) => !cloud.isOwned(sn) && cloud.reported(sn)?.model !== "Tolv Cloud"),
  );

function wishIn(text: string, home: Steerable): Wish | undefined {
  const [, region, account, sn] = CODE.exec(text) ?? [];
  const cloud = home.clouds.find((one) => one.region === region);
  const device =
    withoutOwner(home).find((one) => sn === undefined || one.sn === sn) ?? (sn ? undefined : spareOf(home));
  return cloud && account && cloud.account(account) && device
    ? { cloud, account, device, isTaken: home.clouds.some((one) => one.isOwned(device.sn)), isBack: sn !== undefined }
    : undefined;
}

/** Gives an account a device, as when somebody unpacks it and sets it up, or brings back one that was removed. */
export const newDevice: PhonePart = {
  name: "Morvane Tolv",
  reads: (text, home) => {
    const wish = wishIn(text, home);
    if (!wish) return undefined;
    const { device, account, isTaken } = wish;
    return {
      title: isTaken ? `Set up a device for ${account}?` : `Set up “${device.name}” for ${account}?`,
      text: isTaken
        ? `There is no new one here, so “${device.name}” is reset and leaves the account that has it.`
        : "It doesn’t belong to anyone now.",
      choices: [{ label: "Set it up", how: "bind" }],
    };
  },
  answers: async (text, _how, home) => {
    const wish = wishIn(text, home);
    if (!wish) return { title: "That didn’t work", text: "The account or the device is gone." };
    const { device, account, isBack } = wish;
    // Who unpacks it has it beside them.
    device.lan = true;
    await device.settled();
    const { sn, host, port } = device;
    for (const cloud of home.clouds) cloud.reportDevice({ ...cloud.reported(sn), sn, lanIp: host, port });
    // Who sets it up asks the device first, which may have dropped its owner and lets nobody in until then.
    await fetch(`http://${host}:${port}/api/v1/device/issue-bind-token`).catch(() => {});
    wish.cloud.unbind(sn);
    wish.cloud.bind(account, sn);
    wish.cloud.changed();
    if (!isBack) Object.assign(device.guide, { isNew: true, session: undefined });
    return { title: "Done", text: `“${device.name}” belongs to ${account} now.` };
  },
  shelf: (home) => [
    ...home.clouds.flatMap(({ region, withoutDevices }) =>
      withoutDevices().map((account) => ({
        text: `device:${region}:${account}`,
        label: `Set up a device for ${account}`,
      })),
    ),
    ...withoutOwner(home).flatMap(({ sn, name }) =>
      home.clouds.flatMap(({ region, identifiers, withoutDevices }) => {
        const empty = withoutDevices();
        return identifiers()
          .filter((account) => !empty.includes(account))
          .map((account) => ({ text: `device:${region}:${account}:${sn}`, label: `Set up “${name}” for ${account}` }));
      }),
    ),
  ],
};
