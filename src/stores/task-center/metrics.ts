import { observeTransferSnapshot } from "#src/services/performance-metrics/transfers.ts";
import { useTaskCenterStore } from "./index.ts";

/** Measures transfers, in one window alone: all of them see the same ones. */
export const startTransferMetrics = (): (() => void) => useTaskCenterStore.subscribe(observeTransferSnapshot);
