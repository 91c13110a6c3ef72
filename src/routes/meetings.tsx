import { createRoute, lazyRouteComponent } from "@tanstack/react-router";
import { normalizeMeetingId } from "#shared/meeting-id.ts";
import { workspaceRoute } from "./workspace.tsx";

/** A place in a recording, in seconds. Addresses have it as a text. */
function parseEvidenceSecond(value: unknown): number | undefined {
  const second = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof second === "number" && Number.isFinite(second) && second >= 0 ? second : undefined;
}

const parsePersonId = (value: unknown): number | undefined => {
  const id = typeof value === "string" ? Number(value) : value;
  return Number.isSafeInteger(id) && (id as number) > 0 ? (id as number) : undefined;
};

/** The meeting that is opened, and the passage of it to which the address leads. */
function parseMeetingsSearch({ meetingId, voicePersonId, sourceStart, sourceEnd }: Record<string, unknown>) {
  const start = parseEvidenceSecond(sourceStart);
  const end = parseEvidenceSecond(sourceEnd);
  // What isn't named here would stay as the address has it.
  return {
    meetingId: normalizeMeetingId(meetingId),
    voicePersonId: parsePersonId(voicePersonId),
    sourceStart: start,
    sourceEnd: start !== undefined && end !== undefined && end >= start ? end : undefined,
  };
}
type MeetingsSearch = Partial<ReturnType<typeof parseMeetingsSearch>>;

export const meetingsRoute = createRoute({
  getParentRoute: () => workspaceRoute,
  path: "/meetings",
  validateSearch: (search: Record<string, unknown>): MeetingsSearch => parseMeetingsSearch(search),
  component: lazyRouteComponent(
    () => import("#src/components/workspace/meeting/list/meetings-page.tsx"),
    "MeetingsPage",
  ),
});
