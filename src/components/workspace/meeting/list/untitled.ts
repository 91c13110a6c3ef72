import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";

/** What stands for a title. The device gives one once it has summed the meeting up; until then it is called as it was. */
export const untitledLabel = ({ status }: Pick<Meeting, "status">): "newRecording" | "untitled" =>
  status === "recorded" || status === "transcribing" || status === "summarizing" ? "newRecording" : "untitled";
