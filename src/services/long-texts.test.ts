import { expect, test } from "vitest";
import { plainAnswer } from "#shared/plain-answer.ts";
import { introducedName } from "#shared/said-name.ts";
import { serviceLabel } from "#src/utils/connectors/known-services.ts";
import { coordinatePair } from "#src/utils/device-files/location-lines.ts";
import { joinMediaPath } from "#src/utils/photos/media-converters.ts";
import { cronRunVerdict } from "#src/utils/schedule/runs/run-document.ts";
import { classifyRunFailure } from "#src/utils/schedule/runs/run-failure.ts";
import { processorTime } from "#test/support/processor-time.ts";
import { guideHasStartInstruction } from "./guide/start-instruction.ts";
import { legacyGuideName } from "./guide/typed-names.ts";

const many = (piece: string) => piece.repeat(200_000 / piece.length);

// Each would take minutes if its time grew with the square of the text.
test.each<[string, () => unknown]>([
  ["an answer of addresses", () => plainAnswer(`${many("a@")}\n`)],
  ["an answer of blanks", () => introducedName(`a${many(" ")}a`, true)],
  ["an answer of full stops", () => legacyGuideName(`a${many(".")}a`, "userName")],
  ["a question of full stops", () => guideHasStartInstruction(`a${many(".")}a`)],
  ["a service's name", () => serviceLabel(`a${many("_")}`)],
  ["a place", () => coordinatePair(`1${many(" ")}a`)],
  ["a folder", () => joinMediaPath(`a${many("/")}a`, "b")],
  ["a run's last line", () => cronRunVerdict(`## Response\nStatus: failed: a${many("*")}a`)],
  ["a run's failure", () => classifyRunFailure(many("deliver "))],
])("%s may be long", (_, read) => expect(processorTime(read)).toBeLessThan(2000));
