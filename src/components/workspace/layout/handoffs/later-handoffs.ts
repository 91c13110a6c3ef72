import { useIntegrationSettingsHandoff } from "./use-integration-settings-handoff.ts";
import { usePhotoContextNavigation } from "./use-photo-context-navigation.ts";

/** What other pages and windows hand over to this one, once they have come themselves. */
export function LaterHandoffs(): null {
  usePhotoContextNavigation();
  useIntegrationSettingsHandoff();
  return null;
}
