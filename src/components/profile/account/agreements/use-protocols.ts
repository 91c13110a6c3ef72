import { useLoaded } from "#src/hooks/use-loaded.ts";
import { languageTag } from "#src/i18n/index.ts";
import { listProtocolReferences, type ProtocolReference } from "#src/services/agreements/protocols.ts";
import { openBrowserPage } from "#src/services/billing/browser-page.ts";
import { getRegion } from "#src/utils/session/index.ts";

/** What the cloud has in force now; nothing while that can't be read. */
export const useProtocolReferences = (): ProtocolReference[] =>
  useLoaded(`protocols ${getRegion()} ${languageTag()}`, () => listProtocolReferences(languageTag())).value ?? [];

export const openProtocol = ({ address }: ProtocolReference): void =>
  void openBrowserPage(async () => address).catch((error: unknown) =>
    console.warn("[agreements] a document didn't open:", error),
  );
