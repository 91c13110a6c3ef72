import type { Scenario, Step } from "./steps.ts";

const SERVICE = "/data/agents/main/output/b7Kx2VtPq9Ld";

const readScans = (found: string): Step[] => [
  { tool: "search_files", args: { folder: "Scans" }, takes: 700, result: found },
  { tool: "read_document", args: { path: "Scans" }, takes: 900, result: found },
];
const findReport = (query: string, found: string): Step[] => [
  { tool: "search_files", args: { query }, takes: 700, result: found },
];

/** Answers to what a new chat suggests, which is what many a stranger tries first, in the languages of the pages. */
export const startTurns: Scenario["turns"] = [
  {
    when: "letters scanned since",
    repeat: true,
    steps: [
      ...readScans("3 letters"),
      {
        say: "Three letters came in since Monday:\n\n- **School:** Mia's class goes to the museum on 20 January. The slip and 8 € are due by Friday.\n- **Water supplier:** the meter is read on 14 January between 8 and 12, so someone has to be at home.\n- **Insurance:** the policy for the house renews by itself in March.\n\nOnly the slip for the school is urgent.",
      },
    ],
  },
  {
    when: "扫描的信件",
    repeat: true,
    steps: [
      ...readScans("3 封信"),
      {
        say: "周一以来有三封信：\n\n- **学校：** 1 月 20 日班级参观博物馆，回执和 60 元费用要在周五前交。\n- **自来水公司：** 1 月 14 日 8 点到 12 点上门抄表，家里需要有人。\n- **保险公司：** 房屋保险 3 月自动续保。\n\n只有学校的回执比较急。",
      },
    ],
  },
  {
    when: "service report",
    repeat: true,
    steps: [
      ...findReport("boiler", "2 files"),
      {
        say: "The last service was on **14 October 2026**. The boiler is in order; the pressure was raised to 1.6 bar. The next service is due in October 2027.",
      },
      { make: [{ path: `${SERVICE}/boiler-service.md`, size: 190 }] },
    ],
  },
  {
    when: "保养报告",
    repeat: true,
    steps: [
      ...findReport("锅炉", "2 个文件"),
      { say: "最近一次保养是 **2026 年 10 月 14 日**。锅炉状态正常，水压已调到 1.6 bar。下次保养在 2027 年 10 月。" },
      { make: [{ path: `${SERVICE}/锅炉保养报告.md`, size: 176 }] },
    ],
  },
  {
    when: "晚饭",
    repeat: true,
    steps: [
      { tool: "search_files", args: { query: "储藏室" }, takes: 700, result: "31 种食材" },
      {
        say: "家里的食材够做五顿晚饭：\n\n1. **周一** 红烧肉，配青菜\n2. **周二** 番茄鸡蛋面\n3. **周三** 土豆炖牛腩\n4. **周四** 扁豆焖饭\n5. **周五** 冬瓜排骨汤\n\n只需要再买青菜和葱。",
      },
    ],
  },
];
