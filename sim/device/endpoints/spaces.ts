import { NasSpaceType } from "#shared/device-files.ts";
import { filledText, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { changeDisk, isBusyDisk, pluggedDisks } from "../files/disks.ts";
import { entryOf } from "../files/folder.ts";
import { ok, refusal } from "../replies.ts";

const SPACES = "/api/v1/file/spaces";

/**
 * Where the device keeps what. A folder that isn't there is no space. Nobody has named the user's own, and clients have a
 * word for it in their language.
 */
const OWN = [
  { type: NasSpaceType.User, path: "/data/user", name: "" },
  { type: NasSpaceType.AgentSpaceBase, path: "/data/agents", name: "Agents" },
  { type: NasSpaceType.LocalContext, path: "/data/context", name: "Context" },
  { type: NasSpaceType.PortableMemory, path: "/data/memory", name: "Memory" },
];

/** What the user's files are made of: own folders, those of the device's features, and disks that are plugged in. */
export const spaceEndpoints: Endpoint[] = [
  endpoint("GET", SPACES, noBody, async ({ query }, device) => {
    const there = await Promise.all(OWN.map(({ path }) => entryOf(device.files, path)));
    // A device whose files are laid out otherwise shows them all.
    if (!there[0]) return ok({ spaces: [{ type: NasSpaceType.User, path: "/", name: "" }] });
    const isAsked = (type: number) =>
      type !== NasSpaceType.PortableMemory || query.get("include_portable_memory") === "1";
    const own = OWN.filter(({ type }, at) => there[at] && isAsked(type));
    const disks = (await pluggedDisks(device)).map((disk) => ({ type: NasSpaceType.External, ...disk }));
    return ok({ spaces: [...own, ...disks] });
  }),
  endpoint("POST", `${SPACES}/eject`, record({ path: filledText(4096) }), async ({ body: { path } }, device) => {
    const disk = (await pluggedDisks(device)).find((one) => one.path === path);
    if (!disk) return refusal(409, "not mounted", { code: 60_020 });
    if (isBusyDisk(device, path)) return refusal(409, "the disk is in use", { code: 60_021 });
    const name = path.slice(path.lastIndexOf("/") + 1);
    return (await changeDisk(device, "pull", name)) ? ok() : refusal(500, "eject failed", { code: 60_022 });
  }),
];
