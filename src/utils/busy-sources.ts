type Source = "turns" | "sendQueue" | "transfers" | "composerUploads";

const questions = new Map<Source, () => boolean>();

/** Lets the connection ask whether it would interrupt work of features that rank above it. */
export const busySources = {
  /** The feature answers from then on whether such work is running. */
  set(source: Source, isBusy: () => boolean): () => void {
    questions.set(source, isBusy);
    return () => {
      if (questions.get(source) === isBusy) questions.delete(source);
    };
  },
  anyBusy: (...sources: Source[]): boolean => sources.some((source) => questions.get(source)?.() ?? false),
};
