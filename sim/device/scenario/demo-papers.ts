import type { StoredSession } from "./steps.ts";

export const PAPERS = "/data/agents/main/output/p4QeXn7SdK1u";
export const DOOR = "/data/agents/main/output/door";

/** Its files are made by `demo-documents.ts`. */
export const papersSession: StoredSession = {
  agent: "main",
  id: "morvane:u1:main:papers",
  title: "Papers about the heating",
  turns: [
    {
      user: "Put everything that we have about the heating together.",
      steps: [
        { say: "Here it is: the manual, our plan, the costs, the slides for Sunday, and what the pump has written." },
        {
          make: [
            { path: `${PAPERS}/Heat pump, manual.pdf`, size: 0 },
            { path: `${PAPERS}/Heating plan.docx`, size: 0 },
            { path: `${PAPERS}/Heating costs.xlsx`, size: 0 },
            { path: `${PAPERS}/A warm house.pptx`, size: 0 },
            { path: `${PAPERS}/pump.log`, size: 2 * 1024 ** 3 },
            { path: `${PAPERS}/session.jsonl`, size: 0 },
            { path: `${DOOR}/camera-0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a0a-events.json`, size: 0 },
          ],
        },
      ],
    },
  ],
};
