import {
  createHttpOperationalFailure,
  createOperationalFailureEmitter,
} from "#shared/diagnostics/operational-failure.ts";
import { framesOf, type PageReport, thrownBy } from "#shared/diagnostics/page-report.ts";
import { desktop } from "../../utils/desktop.ts";

/** What a report says of the page beside its failure. */
type Surroundings = Pick<PageReport, "deviceSn" | "connection">;
let surroundings: () => Surroundings = () => ({});
export const describeSurroundingsWith = (describe: () => Surroundings): void => void (surroundings = describe);

/** Only scripts of the application itself have a name; their folder is the same on every computer. */
function fileOf(address: string): string | undefined {
  const url = URL.parse(address);
  return url?.origin === location.origin ? url.pathname.slice(1).replace(/^.*(?=assets\/)/, "") : undefined;
}

type Thrown = { id: string; at: number; error: unknown; componentStack: string | undefined };

export function reportError({ id, at, error, componentStack }: Thrown): void {
  const components = componentStack ? framesOf(componentStack, fileOf) : [];
  desktop()?.crashReports?.report?.({ ...surroundings(), id, at, errors: thrownBy(error, fileOf), components });
}

/** Tells of each kind of failure once in a while. */
export const reportFailure = createOperationalFailureEmitter((_event, failure) => {
  const { operation, stage, reason, details = {} } = failure;
  const id = crypto.randomUUID().replaceAll("-", "");
  const told = { operation, stage, reason, details: { ...details } };
  const at = Date.now();
  desktop()?.crashReports?.report?.({ ...surroundings(), id, at, errors: [], components: [], failure: told });
});

export const reportHttpFailure = (input: Parameters<typeof createHttpOperationalFailure>[0]): void =>
  reportFailure(createHttpOperationalFailure(input));
