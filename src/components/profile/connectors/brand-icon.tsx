import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { isLoopback } from "#src/utils/connection/endpoint.ts";
import { publicAsset } from "#src/utils/public-asset.ts";
import { getRegion, resolveCloudBaseForRequest } from "#src/utils/session/index.ts";
import { connectorLogo } from "./brands.ts";

/** Only a sign that the user's own cloud keeps: nobody else learns who looks at which service. */
export function resolveRemoteConnectorIcon(address: string | undefined, base: string): string | undefined {
  const [url, own] = [URL.parse(address ?? ""), URL.parse(base)];
  if (!url || url.origin !== own?.origin || url.username || url.password) return undefined;
  const isSafe = url.protocol === "https:" || isLoopback(url.hostname);
  return isSafe && url.pathname.startsWith(own.pathname.replace(/\/?$/, "/")) ? url.href : undefined;
}

type BrandIconProps = {
  providerId: string;
  name: string;
  /** Where the cloud has a sign for it. */
  remoteIconUrl?: string | undefined;
  className?: string | undefined;
};

/** The logo of a service in the colour of the words beside it, or the beginning of its name. */
export function ConnectorBrandIcon({ providerId, name, remoteIconUrl, className }: BrandIconProps) {
  const [broken, setBroken] = useState<string>();
  const file = connectorLogo(providerId, name);
  const remote = file ? undefined : resolveRemoteConnectorIcon(remoteIconUrl, resolveCloudBaseForRequest(getRegion()));
  const logo = file && `url("${publicAsset(file)}") center / contain no-repeat`;
  return (
    <span
      aria-hidden
      data-connector-brand-icon={logo || (remote && remote !== broken) ? "brand" : "fallback"}
      data-provider-id={providerId}
      className={cn(
        "grid size-10 shrink-0 place-items-center rounded-control bg-fill text-footnote font-medium text-secondary",
        className,
      )}
    >
      {logo ? (
        <span className="size-[58%] bg-current" style={{ mask: logo }} />
      ) : remote && remote !== broken ? (
        <img
          src={remote}
          alt=""
          loading="lazy"
          decoding="async"
          referrerPolicy="no-referrer"
          className="size-full rounded-[inherit] object-contain"
          onError={() => setBroken(remote)}
        />
      ) : (
        initialsOf(name)
      )}
    </span>
  );
}

const initialsOf = (name: string): string => {
  const [first = "", second = ""] = Array.from(name.trim());
  return /\p{Script=Han}/u.test(first) ? first : (first + second).toUpperCase();
};
