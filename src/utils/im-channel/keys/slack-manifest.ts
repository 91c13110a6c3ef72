import { normalizeOrNull } from "#shared/authorization/allowed-addresses.ts";
import { isRecord } from "#shared/readers.ts";

/** What Slack needs to know of a new app, so that nobody has to fill in its pages by hand. */
export type SlackManualManifest = {
  /** To copy. */
  value: string;
  /** Slack's page for new apps, with all of it filled in. */
  createUrl: string | null;
  createUrlState: "legacy" | "too-long" | "unavailable" | "ready" | "rejected";
};

/** The order of the names in a record says nothing. */
export function sameManifestValue(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (Array.isArray(left) || Array.isArray(right)) {
    return (
      Array.isArray(left) &&
      Array.isArray(right) &&
      left.length === right.length &&
      left.every((value, at) => sameManifestValue(value, right[at]))
    );
  }
  if (!isRecord(left) || !isRecord(right)) return false;
  const names = Object.keys(left);
  return (
    names.length === Object.keys(right).length &&
    names.every((name) => Object.hasOwn(right, name) && sameManifestValue(left[name], right[name]))
  );
}

/** A page that is filled in with anything but this manifest would make another app than the user was told. */
function isCurrentSlackManifestCreateUrl(address: string, manifest: unknown): boolean {
  const { hostname, pathname, searchParams } = new URL(address);
  const isForm = hostname === "api.slack.com" && pathname === "/apps" && searchParams.size === 2;
  if (!isForm || searchParams.get("new_app") !== "1") return false;
  try {
    return sameManifestValue(JSON.parse(searchParams.get("manifest_json") ?? ""), manifest);
  } catch {
    return false;
  }
}

/** Older devices answer with the manifest alone. */
export function slackManualManifestFromResponse(answer: unknown): SlackManualManifest | undefined {
  if (!isRecord(answer)) return undefined;
  const isWrapped = Object.hasOwn(answer, "create_url") || Object.hasOwn(answer, "create_url_omitted_reason");
  const manifest = isWrapped ? answer["manifest"] : answer;
  if (!isRecord(manifest)) return undefined;
  const { manifest_json_text: text, create_url: url, create_url_omitted_reason: reason } = answer;
  const value = typeof text === "string" && text ? text : JSON.stringify(manifest, null, 2);
  const without = (createUrlState: SlackManualManifest["createUrlState"]) => ({
    value,
    createUrl: null,
    createUrlState,
  });
  if (!isWrapped) return without("legacy");
  if (typeof url !== "string") return without(reason === "too_long" ? "too-long" : "unavailable");
  const createUrl = normalizeOrNull(url);
  if (!createUrl || !isCurrentSlackManifestCreateUrl(createUrl, manifest)) return without("rejected");
  return { value, createUrl, createUrlState: "ready" };
}
