/** What keeps an agent from a thing at home: it's off itself, or for this agent, or in this chat. */
export type ThingInTheWay = "thing" | "agent" | "chat";

type Switches = {
  isOn: boolean;
  mayAgent: boolean;
  /** Undefined where there is no chat. */
  isOnInChat?: boolean | undefined;
};

/** The first switch that is off; undefined where the agent can use the thing. */
export function thingInTheWayOf({ isOn, mayAgent, isOnInChat = true }: Switches): ThingInTheWay | undefined {
  if (!isOn) return "thing";
  if (!mayAgent) return "agent";
  return isOnInChat ? undefined : "chat";
}
