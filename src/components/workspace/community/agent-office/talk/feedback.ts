/** How it goes with what the user has sent from an agent's window. */
export type OfficeAgentInteractionFeedback =
  | { phase: "compose" | "sending" | "cancelling" | "cancelled" }
  | { phase: "done"; summary: string }
  | { phase: "error"; errorCode: string };
export type OfficeAgentInteractionEvent =
  | { type: "dispatch-started" | "dispatch-cancel-requested" | "dispatch-cancelled" | "edited" }
  | { type: "dispatch-succeeded"; summary: string }
  | { type: "dispatch-failed"; errorCode: string };

export const INITIAL_OFFICE_AGENT_INTERACTION_FEEDBACK: OfficeAgentInteractionFeedback = { phase: "compose" };

export function reduceOfficeAgentInteractionFeedback(
  state: OfficeAgentInteractionFeedback,
  event: OfficeAgentInteractionEvent,
): OfficeAgentInteractionFeedback {
  switch (event.type) {
    case "dispatch-started":
      return { phase: "sending" };
    case "dispatch-succeeded":
      return { phase: "done", summary: event.summary };
    case "dispatch-failed":
      return { phase: "error", errorCode: event.errorCode };
    case "dispatch-cancel-requested":
      return state.phase === "sending" ? { phase: "cancelling" } : state;
    case "dispatch-cancelled":
      return { phase: "cancelled" };
    case "edited":
      return ["compose", "sending", "cancelling"].includes(state.phase)
        ? state
        : INITIAL_OFFICE_AGENT_INTERACTION_FEEDBACK;
  }
}
