import { cronFlows } from "./cron/index.ts";
import { deliveryFlows } from "./delivery/resolution.ts";
import { endingFlows } from "./endings/index.ts";
import { eventFlows } from "./events/index.ts";
import { replyFlows } from "./events/replies.ts";
import { fillChatFlows } from "./flows.ts";
import { historyFlows } from "./history/index.ts";
import { queueFlows } from "./queue/index.ts";
import { resetFlows } from "./reset.ts";
import { sendFlows } from "./send/index.ts";
import { sessionFlows } from "./sessions/index.ts";
import { connectionFlows } from "./sockets/connection.ts";
import { outboundFlows } from "./sockets/outbound.ts";
import { streamFlows } from "./stream-flush.ts";

export const flows = {
  ...connectionFlows,
  ...cronFlows,
  ...deliveryFlows,
  ...endingFlows,
  ...eventFlows,
  ...historyFlows,
  ...outboundFlows,
  ...queueFlows,
  ...replyFlows,
  ...resetFlows,
  ...sendFlows,
  ...sessionFlows,
  ...streamFlows,
};
fillChatFlows(flows);
