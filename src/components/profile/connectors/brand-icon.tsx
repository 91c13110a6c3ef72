import { cn } from "#src/components/ui/class-names.ts";
import { publicAsset } from "#src/utils/public-asset.ts";
import { connectorBrandKey } from "./brands.ts";

type BrandIconProps = { providerId: string; name: string; className?: string | undefined };

/** The logo of a service in the colour of the words beside it, or the beginning of its name. */
export function ConnectorBrandIcon({ providerId, name, className }: BrandIconProps) {
  const key = connectorBrandKey(providerId, name);
  const logo = key && `url("${publicAsset(`profile/connectors/figma/${key}.svg`)}") center / contain no-repeat`;
  return (
    <span
      aria-hidden
      data-connector-brand-icon={logo ? "brand" : "fallback"}
      data-provider-id={providerId}
      className={cn(
        "grid size-10 shrink-0 place-items-center rounded-control bg-fill text-footnote font-medium text-secondary",
        className,
      )}
    >
      {logo ? <span className="size-[58%] bg-current" style={{ mask: logo }} /> : initialsOf(name)}
    </span>
  );
}

const initialsOf = (name: string): string => {
  const [first = "", second = ""] = Array.from(name.trim());
  return /\p{Script=Han}/u.test(first) ? first : (first + second).toUpperCase();
};
