import { createContext, useContext, useEffect, useState } from "react";
import DEFAULT_AGENT_AVATAR_URL from "./agent-avatar.svg";
import { firstCharacter } from "#src/utils/characters.ts";
import { cn } from "./class-names.ts";

const sizes = {
  xs: "size-5 rounded-chip text-[0.625rem]",
  sm: "size-7 rounded-control text-caption",
  md: "size-9 rounded-[10px] text-small",
  lg: "size-12 rounded-card text-title",
  xl: "size-16 rounded-composer text-page",
};

/** Whether the device is connected; the window's entry provides it. */
export const DeviceOnlineContext = createContext<boolean | undefined>(undefined);

type AgentAvatarProps = {
  /** One without a picture of its own has everybody's. */
  agent: { name: string; avatar?: string };
  size?: keyof typeof sizes;
  className?: string | undefined;
  showStatus?: boolean;
  working?: boolean;
  /** Hidden from assistive technology, for an avatar beside the name. */
  decorative?: boolean;
};

type Status = "offline" | "online" | "working";

const dots: Record<Status, string> = {
  offline: "bg-rest",
  online: "bg-success",
  working: "bg-lamp motion-blink",
};

export function AgentAvatar({
  agent,
  size = "md",
  className,
  showStatus = false,
  working = false,
  decorative = false,
}: AgentAvatarProps) {
  const online = useContext(DeviceOnlineContext);
  const status: Status = !online ? "offline" : working ? "working" : "online";
  const lit = showStatus && status !== "online" ? `#${status}` : "";
  const shared = useLoadedImage(DEFAULT_AGENT_AVATAR_URL + lit);
  const [broken, setBroken] = useState<string>();
  // Others have only a letter there.
  const own = agent.avatar?.includes("/") && agent.avatar !== broken ? agent.avatar : undefined;
  const { address, fail } = own ? { address: own, fail: () => setBroken(own) } : shared;
  const shape = cn("block shrink-0 overflow-hidden select-none", sizes[size], !showStatus && className);
  const avatar = address ? (
    <img
      src={address}
      alt={decorative ? "" : agent.name}
      draggable={false}
      className={cn("bg-brand-soft object-cover", shape)}
      onError={fail}
    />
  ) : (
    <span
      aria-hidden={decorative || undefined}
      className={cn("grid place-items-center bg-fill-active font-semibold", shape)}
    >
      {firstCharacter(agent.name)}
    </span>
  );
  if (!showStatus) return avatar;
  return (
    <span className={cn("relative inline-block shrink-0", className)}>
      {avatar}
      <span
        aria-hidden
        data-status={status}
        className={cn(
          "absolute -right-0.5 -bottom-0.5 box-content size-2.5 rounded-full border-2 border-surface",
          dots[status],
        )}
      />
    </span>
  );
}

const loaded = new Set<string>();

/** Shows a picture only once it is loaded and decoded. One that failed isn't tried again, in whatever state. */
function useLoadedImage(address: string): { address: string | undefined; fail: () => void } {
  const [shown, setShown] = useState(loaded.has(address) ? address : undefined);
  const [failed, setFailed] = useState(false);
  useEffect(() => {
    if (address === shown || failed) return;
    let wanted = true;
    const image = new Image();
    const show = () => {
      loaded.add(address);
      if (wanted) setShown(address);
    };
    image.addEventListener("load", () => void image.decode().then(show, show));
    image.addEventListener("error", () => wanted && setFailed(true));
    image.src = address;
    return () => {
      wanted = false;
    };
  }, [address, shown, failed]);
  return { address: failed ? undefined : shown, fail: () => setFailed(true) };
}
