import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { PhotoMapStage } from "./photo-map-stage.tsx";

test("a map without bubbles says that no photo has a place", async () => {
  const device = {
    deviceSn: "MVT1",
    getMapClusters: async () => ({ clusters: [] }),
    getDeviceTimeSettings: async () => ({}),
  };
  const client = device as unknown as LocalServerClient;
  render(
    <PhotoMapStage client={client} refreshKey={0} restoreView={false} bar={document.body} onOpenCluster={() => {}} />,
  );
  const reason = await screen.findByText("None of your photos have a location");
  expect(reason).toBeTruthy();
});
