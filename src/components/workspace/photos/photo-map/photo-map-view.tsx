import { ArrowLeft, CircleAlert, LoaderCircle, MapPin, RotateCw } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/content.ts";
import { deviceFailureText, isMissingRouteError, type LocalServerClient } from "#src/services/local-server/index.ts";
import { checkMapConsent, isMapConsentGranted, markMapConsentGranted } from "#src/stores/photos/photo-map.ts";
import type { ClusterPart } from "#src/utils/photos/map/cluster-query.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { PhotoMapConsentDialog } from "./photo-map-consent-dialog.tsx";

const PhotoMapStage = laterComponent(async () => (await import("./photo-map-stage.tsx")).PhotoMapStage);

type PhotoMapViewProps = {
  client: LocalServerClient;
  refreshKey: number;
  restoreView?: boolean;
  onOpenCluster: (parts: ClusterPart[]) => void;
  /** The same by countries and cities. */
  onOpenPlaces: () => void;
  onBack: () => void;
  onDecline: () => void;
};
type Consent = "checking" | "granted" | "required" | "error";

function MapMessage({ message, onRetry }: { message: string; onRetry?: (() => void) | undefined }) {
  const { t } = useTranslation("content");
  return (
    <div role="alert" className="flex flex-col items-center gap-3 text-small text-secondary">
      <CircleAlert aria-hidden className="size-6 text-error" strokeWidth={1.5} />
      {message}
      {onRetry && (
        <Button variant="outline" size="sm" onClick={onRetry}>
          <RotateCw />
          {t("photoAlbum.map.again")}
        </Button>
      )}
    </div>
  );
}

/** The map of all photos. First of all the user has to agree to it, as its ground comes from outside. */
export function PhotoMapView(props: PhotoMapViewProps) {
  const { client, refreshKey, restoreView = false, onOpenCluster, onOpenPlaces, onBack, onDecline } = props;
  const { t } = useTranslation("content");
  const [consent, setConsent] = useState<Consent>(() =>
    isMapConsentGranted(client.deviceSn) ? "granted" : "checking",
  );
  /** Why no other try can help. */
  const [obstacle, setObstacle] = useState<string>();
  const [bar, setBar] = useState<HTMLElement | null>(null);
  const isChecking = consent === "checking";
  useEffect(() => {
    if (!isChecking) return undefined;
    const { isOver, end } = ownLife();
    checkMapConsent(client).then(
      (isAllowed) => !isOver() && setConsent(isAllowed ? "granted" : "required"),
      (error: unknown) => {
        console.warn("[photo-map] the device doesn't say whether maps are allowed", error);
        if (isOver()) return;
        setObstacle(isMissingRouteError(error) ? deviceFailureText(error) : undefined);
        setConsent("error");
      },
    );
    return end;
  }, [client, isChecking]);
  const agree = async () => {
    const { enabled } = await client.putMapConsent(true);
    if (!enabled) throw new Error("the device kept the map consent off");
    markMapConsentGranted(client.deviceSn);
    setConsent("granted");
  };
  return (
    <div className="photo-map relative isolate grid min-h-0 flex-1 place-items-center bg-[#e8ecf1] dark:bg-[#1c2226]">
      {isChecking && <LoaderCircle role="status" className="size-6 motion-turn text-rest" strokeWidth={1.5} />}
      {consent === "error" && (
        <MapMessage
          message={obstacle ?? t("photoAlbum.map.loadFailed")}
          onRetry={obstacle === undefined ? () => setConsent("checking") : undefined}
        />
      )}
      {consent === "granted" && (
        <PhotoMapStage
          client={client}
          refreshKey={refreshKey}
          restoreView={restoreView}
          bar={bar}
          onOpenCluster={onOpenCluster}
        />
      )}
      <div
        ref={setBar}
        data-titlebar-control=""
        className="absolute top-4 left-4 z-10 flex max-w-[calc(100%-32px)] items-start gap-2 in-[.morvane-desktop-macos]:top-[max(16px,calc(var(--desktop-titlebar-height)+8px))]"
      >
        <button
          type="button"
          aria-label={t("photoAlbum.map.back")}
          className="grid size-10 shrink-0 cursor-pointer place-items-center rounded-card bg-elevated text-primary shadow-float hover:bg-fill"
          onClick={onBack}
        >
          <ArrowLeft aria-hidden className="size-4" />
        </button>
        <button
          type="button"
          className="flex h-10 shrink-0 cursor-pointer items-center gap-2 rounded-card bg-elevated px-3.5 text-small font-medium text-primary shadow-float hover:bg-fill"
          onClick={onOpenPlaces}
        >
          <MapPin aria-hidden className="size-4" strokeWidth={1.75} />
          {t("photoAlbum.map.places")}
        </button>
      </div>
      <PhotoMapConsentDialog open={consent === "required"} onAgree={agree} onDecline={onDecline} />
    </div>
  );
}
