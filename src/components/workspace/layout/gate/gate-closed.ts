import { createContext } from "react";

/** Whether an outage stands in front of the workspace. For what is drawn outside of it, such as in the title bar. */
export const GateClosed = createContext(false);
