import { useNavigate, useParams, useSearch } from "@tanstack/react-router";
import { useEffect, useRef } from "react";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useKeptApps } from "#src/stores/device-apps/index.ts";
import { safeReturnTo } from "./return-to.ts";

/** Brings the app that the address names to the front. */
export function GeneratedAppRunnerRoute() {
  const { appId: name = "" } = useParams({ strict: false });
  const { from } = useSearch({ strict: false });
  const navigate = useNavigate();
  const deviceSn = useConnectionStore(({ targetSn }) => targetSn ?? undefined);
  const first = useRef(deviceSn);
  useEffect(() => {
    if (deviceSn === undefined) return;
    first.current ??= deviceSn;
    // Another device may have an app of the same name.
    if (first.current !== deviceSn) void navigate({ to: "/workspace/apps", replace: true });
    else useKeptApps.getState().look({ name, deviceSn, returnTo: safeReturnTo(from) });
  }, [name, deviceSn, from, navigate]);
  return null;
}
