import { create } from "zustand";
import { t } from "#src/i18n/imChannel.ts";
import { describeChannelError } from "#src/services/im-channel/failures.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";
import { parseDisconnectResult } from "#src/utils/im-channel/answers.ts";
import { type IMChannel, isHostedChannel } from "#src/utils/im-channel/channel.ts";
import type { IMSettingsDirectory } from "#src/utils/im-channel/states.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { again } from "#src/services/page/again.ts";
import { HostedLetGoError, letGoOfHosted } from "./hosted/let-go.ts";
import { currentIMClient, imDeviceKey, imInteractionKey, loadIMChannels, useIMChannelStore } from "./channels.ts";

/**
 * A channel on its way out. The device's answer says that it has taken the order, its list proves that the channel is
 * gone, and only both together are success. It outlives the page that shows it.
 */
export type Disconnect = {
  /** Whose channel it is. */
  device: string;
  channelId: number;
  /** In which lists it stands. */
  lists: string | undefined;
  phase:
    /** The device hasn't answered yet. */
    | "deleting"
    /** The list has to tell. */
    | "confirming"
    /** The list still has it after all this time. */
    | "unconfirmed"
    | "failed"
    /** It is gone, and the messenger still has something that only a person can take away. */
    | "cleanup";
  /** Why it has failed, for the user. */
  failure?: string;
  /** The device was away, and never heard of it. */
  isUnheard?: boolean;
  cleanupRequired?: boolean;
  /** Under which the maker's service knows the clean-up. */
  correlationId?: string;
  probes: number;
};

const PROBE_MS = 3000;
const MOST_PROBES = 20;
const CHANNEL_NOT_FOUND = 95001;

type Disconnects = Readonly<Record<string, Disconnect>>;
export const useDisconnects = create<Disconnects>(() => ({}));
subscribeSessionEpochBoundary(() => useDisconnects.setState({}, true));

const keyOf = (device: string, channelId: number) => `${device} ${channelId}`;

function change(key: string, next: Partial<Disconnect>): void {
  const known = useDisconnects.getState()[key];
  if (known) useDisconnects.setState({ [key]: { ...known, ...next } });
}

function forget(key: string): void {
  const { [key]: _, ...others } = useDisconnects.getState();
  useDisconnects.setState(others, true);
}

const isUnderWay = ({ phase }: Disconnect): boolean => phase === "deleting" || phase === "confirming";

/** How the disconnecting of a channel of the current device stands. */
export const disconnectOf = (disconnects: Disconnects, channelId: number | undefined): Disconnect | undefined => {
  const device = imDeviceKey();
  return device && channelId !== undefined ? disconnects[keyOf(device, channelId)] : undefined;
};

/** While it is on its way out, nothing else is done with a channel. */
export const isLeaving = (disconnects: Disconnects, channelId: number | undefined): boolean => {
  const known = disconnectOf(disconnects, channelId);
  return known !== undefined && isUnderWay(known);
};

/** The same while nobody knows what has become of it. */
export const isHeld = (known: Disconnect | undefined): boolean =>
  known !== undefined && (isUnderWay(known) || known.phase === "unconfirmed");

/** Those whose end has to be read: the messenger still has something of the channel. */
export const cleanupsOf = (disconnects: Disconnects): Disconnect[] =>
  Object.values(disconnects).filter(({ device, phase }) => phase === "cleanup" && device === imDeviceKey());

export const dismissDisconnect = ({ device, channelId }: Disconnect): void => forget(keyOf(device, channelId));

/** What the cloud holds goes there first, or a bot would stay that nobody can take away. */
async function letGo(client: LocalServerClient, channel: IMChannel): Promise<unknown> {
  const hosted = isHostedChannel(channel);
  const end = hosted && (await letGoOfHosted(client, { action: "disconnect", channel_id: channel.id }));
  return end || client.deleteChannel(channel.id, { hosted });
}

/** Asks the device to let go of a channel. Asked once, however often it is pressed. */
export async function disconnectChannel(channel: IMChannel): Promise<void> {
  const device = imDeviceKey();
  const client = currentIMClient();
  if (!device || isLeaving(useDisconnects.getState(), channel.id)) return;
  const key = keyOf(device, channel.id);
  const begun: Disconnect = {
    device,
    channelId: channel.id,
    lists: imInteractionKey(),
    phase: "deleting",
    probes: 0,
  };
  if (!client) {
    const failure = t("imChannel:error.connectFirst");
    // What nobody can tell yet of the time before stays open.
    if (useDisconnects.getState()[key]?.phase !== "unconfirmed")
      useDisconnects.setState({ [key]: { ...begun, phase: "failed", failure, isUnheard: true } });
    return;
  }
  useDisconnects.setState({ [key]: begun });
  const fail = (failure: string) => change(key, { phase: "failed", failure });
  try {
    const result = parseDisconnectResult(await letGo(client, channel));
    if (result.kind === "retry-required") return fail(t("imChannel:disconnect.retryRequired"));
    change(key, {
      phase: "confirming",
      cleanupRequired:
        result.kind === "cleanup-required" || (result.kind === "verify-by-list" && !!result.cleanupRequired),
      ...(result.kind === "cleanup-required" && { correlationId: result.correlationId }),
    });
  } catch (error) {
    console.warn("[im-disconnect] the device didn't confirm", channel.id, error instanceof Error ? error.name : "");
    if (error instanceof HostedLetGoError) return fail(t("imChannel:disconnect.retryRequired"));
    // Somebody else may have been faster.
    const isGone = error instanceof LocalServerError && error.code === CHANNEL_NOT_FOUND;
    if (!isGone && !isUnclear(error)) return fail(describeChannelError(error, t("imChannel:disconnect.failed")));
    change(key, { phase: "confirming" });
  }
  await probe();
}

/** Lets go of a channel in whose place another one comes. True once it is gone; false when it stays, or nobody knows. */
export function replaceChannel(channel: IMChannel): Promise<boolean> {
  void disconnectChannel(channel);
  return new Promise((resolve) => {
    if (!isLeaving(useDisconnects.getState(), channel.id)) return resolve(false);
    const off = useDisconnects.subscribe((disconnects) => {
      const known = disconnectOf(disconnects, channel.id);
      if (known && isUnderWay(known)) return;
      off();
      resolve(!known || known.phase === "cleanup");
    });
  });
}

/** Looks once more whether a channel is gone whose end nobody could tell. */
export function checkDisconnectAgain({ device, channelId }: Disconnect): void {
  change(keyOf(device, channelId), { phase: "confirming", probes: 0 });
  void probe();
}

const hasChannel = ({ channels, summary }: IMSettingsDirectory, id: number): boolean =>
  (channels ?? summary.channels.map(({ channel }) => channel)).some((channel) => channel?.id === id);

/** Every reading of the lists, whoever asked for it, may be the proof. */
useIMChannelStore.subscribe(({ key: owner, directory }, before) => {
  for (const [key, known] of Object.entries(useDisconnects.getState())) {
    // Lists of another agent of an older device never had it.
    if (!directory || owner !== known.lists || known.phase === "cleanup" || known.phase === "deleting") continue;
    if (hasChannel(directory, known.channelId)) {
      // The device is back.
      if (known.isUnheard && directory !== before.directory) forget(key);
      continue;
    }
    if (known.cleanupRequired) change(key, { phase: "cleanup" });
    else forget(key);
  }
});

let isProbing = false;
async function probe(): Promise<void> {
  const waiting = () =>
    Object.entries(useDisconnects.getState()).filter(
      ([, { phase, device }]) => phase === "confirming" && device === imDeviceKey(),
    );
  if (isProbing || document.hidden || !waiting().length) return;
  isProbing = true;
  try {
    await loadIMChannels(true);
  } catch {
    // The device may well be restarting.
  } finally {
    isProbing = false;
  }
  for (const [key, { probes }] of waiting())
    change(key, probes + 1 < MOST_PROBES ? { probes: probes + 1 } : { phase: "unconfirmed" });
}

/** Whoever shows channels looks after those that are on their way out. */
export const watchDisconnects = (everyMs = PROBE_MS): (() => void) => again(everyMs, () => void probe());
