import { filledText, optional, record, text } from "../readers.ts";
import { group, mainWindow, request } from "./kinds.ts";

export const homeLoginCalls = group("", {
  /** Waits for the user, who signs in on the page of something at home. Without an answer the user has closed it. */
  startHomeLogin: request({
    accepts: [filledText(4096)],
    answers: record({ search: optional(text(8192)) }),
    from: mainWindow,
    inOrder: false,
  }),
  cancelHomeLogin: request({ from: mainWindow }),
});
