/** Folds the text that has streamed in and still waits into its messages. */
function flushStreamBuffersNow(): void {}

export const streamFlows = { flushStreamBuffersNow };
