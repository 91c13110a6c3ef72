import { parseMeetingTranscript } from "#src/utils/meetings/transcript/read-transcript.ts";
import { type Row, timeOf } from "../row.ts";

const said =
  "We could ask the neighbours whether they would pay for a part of the pipe, or else wait until autumn comes.";
const segments_json = JSON.stringify(
  Array.from({ length: 12_000 }, (_, at) => ({
    speaker: `S${at % 4}`,
    start: at,
    end: at + 1,
    text: said,
  })),
);

export default {
  name: "Reading the transcript of a meeting of four hours",
  unit: "ms",
  reference: "JSON.parse",
  goal: { ratio: 2.5 },
  rounds: 15,
  async prepare() {
    return {
      ours: () => timeOf(() => parseMeetingTranscript({ segments_json })),
      reference: () => timeOf(() => JSON.parse(segments_json) as unknown),
    };
  },
} satisfies Row;
