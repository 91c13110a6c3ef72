import { buildSettings } from "../build-settings.ts";
import type { UpdateSource } from "./background-update.ts";
import { rendererOtaManifestPath } from "./fetch-update.ts";

type Given = { settings: Readonly<Record<string, string | undefined>>; edition: string; channel: string };

/**
 * Where newer pages come from and who may sign them. An installed application goes by its build alone; a development
 * build looks only where its environment says.
 */
export function updateSource({ settings, edition, channel }: Given): UpdateSource {
  const { packaged, pageUpdates } = buildSettings;
  const named = (name: string) => settings[name]?.trim() ?? "";
  const servers = packaged
    ? pageUpdates.servers
    : named("MORVANE_PAGE_UPDATE_SERVERS")
        .split(/[\s,]+/)
        .filter((server) => URL.canParse(server));
  const manifest = rendererOtaManifestPath(channel, edition);
  return {
    manifestUrls: servers.map((server) => new URL(manifest, server).href),
    revocationUrls: servers.map((server) => new URL(manifest.replace("manifest", "revocation"), server).href),
    keys: packaged
      ? pageUpdates.keys
      : (named("MORVANE_PAGE_UPDATE_KEYS").match(/-----BEGIN PUBLIC KEY-----[^-]+-----END PUBLIC KEY-----/g) ?? []),
    republish: settings["RENDERER_OTA_REPUBLISH"] === "1",
  };
}
