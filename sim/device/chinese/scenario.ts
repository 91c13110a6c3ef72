import { planTurnsAbroad, startTurnsAbroad } from "../scenario/demo-starts-abroad.ts";
import { startTurns } from "../scenario/demo-starts.ts";
import type { Scenario, StoredSession } from "../scenario/steps.ts";
import { POWER, RECIPES, TRIP } from "./files.ts";

const chat = (
  id: string,
  title: string,
  turns: NonNullable<StoredSession["turns"]>,
  more: Partial<StoredSession> = {},
) => ({
  agent: "main",
  id: `morvane:u1:${more.agent ?? "main"}:${id}`,
  title,
  turns,
  ...more,
});

/** What a fresh home in China holds: three agents and some weeks of conversations. */
export const chineseScenario: Scenario = {
  name: "a home in China",
  looksUp: true,
  agents: [
    { id: "main", name: "Tolv", isMain: true },
    { id: "scout", name: "小探" },
    { id: "keeper", name: "管家" },
  ],
  sessions: [
    chat("power", "电费为什么涨了", [
      {
        user: "这个月电费比去年多了不少，为什么？",
        steps: [
          {
            todo: [
              ["读取两年的账单", "completed"],
              ["对比天气", "completed"],
              ["检查取暖时间", "completed"],
            ],
          },
          { tool: "read_document", args: { path: "电费/2026 年.csv" }, result: "12 个月" },
          {
            say: "主要有两个原因：\n\n| 原因 | 占比 |\n| --- | ---: |\n| 书房从十月起整夜取暖 | 68% |\n| 电价进入第二档 | 32% |\n\n天气和去年差不多。把书房夜间温度降到 16°C，每月大约能省 60 元。",
          },
          { make: [{ path: `${POWER}/电费对比.csv`, size: 0 }] },
        ],
      },
    ]),
    chat("dinner", "周四九个人的晚饭", [
      {
        user: "周四晚上九个人吃饭，其中两位吃素，帮我想想。",
        steps: [
          { think: "九个人，两位吃素。家里有烤箱，提前能做的越多越好。" },
          {
            say: "可以这样安排：\n\n- **提前做好：** 红烧肉、卤豆干、凉拌木耳\n- **现做：** 清蒸鱼、番茄炒蛋、蒜蓉青菜\n- **素的：** 香菇烧豆腐、地三鲜\n- **主食：** 米饭和一锅小米粥\n\n还需要买一条鲈鱼、两盒豆腐和青菜。",
          },
        ],
      },
    ]),
    chat("roof", "学校屋顶项目会议纪要", [
      {
        user: "把昨天家委会的会议整理成三句话，我发到群里。",
        steps: [
          { tool: "read_meeting", args: { title: "学校屋顶项目，三份报价" }, result: "40 分钟" },
          {
            say: "可以直接发：\n\n1. 屋顶交给刘师傅，寒假两周内完工，十年保修。\n2. 施工期间体育馆照常开放，只关西门。\n3. 陈老师 12 月 14 日前寄出报价单，林晓 18 日前申请补助。",
          },
        ],
      },
    ]),
    chat("packing", "去小木屋的行李清单", [
      {
        user: "周末去小木屋两天，四个人，小雨六岁，要带什么？",
        steps: [
          { think: "两天，有孩子。天气比长清单更重要。" },
          {
            say: "周六晴暖，周日中午起有雨。完整清单在“行李清单.md”里，重点是：\n\n- **每人：** 泳衣、毛巾、厚外套、雨衣\n- **小雨：** 臂圈、备用衣服、小雨靴\n- **共用：** 防晒霜、急救包、头灯、扑克牌",
          },
          { make: [{ path: `${TRIP}/行李清单.md`, size: 0 }] },
        ],
      },
    ]),
    chat("taxes", "2026 年报税资料", [
      {
        user: "今年报税还缺什么材料？",
        steps: [
          { tool: "list_files", args: { folder: "报税/2026" }, result: "2 个文件" },
          { say: "还缺两样：房贷利息证明和奶奶的体检发票。其他材料都在“报税 / 2026”文件夹里。" },
        ],
      },
    ]),
    chat("fractions", "小雨的数学：分数", [
      {
        user: "怎么给六岁的孩子讲分数？",
        steps: [
          {
            say: "用一张饼来讲：\n\n1. 切成两半，每人一半，就是二分之一。\n2. 再各切一刀，四块里的一块是四分之一。\n3. 问她：想要二分之一，还是四分之一？\n\n她选大的那块，就说明懂了。",
          },
        ],
      },
    ]),
    chat(
      "rules",
      "家里的规矩和维修",
      [
        {
          user: "热水器又不热了，上次是谁修的？",
          steps: [
            { tool: "search_files", args: { query: "热水器" }, result: "3 个文件" },
            { say: "上次是何师傅，两天内能上门。在他来之前，可以先看看水压是不是低于 1 bar。" },
          ],
        },
      ],
      { isPinned: true },
    ),
    chat(
      "kitchen",
      "厨房翻新",
      [
        {
          user: "厨房翻新先做哪一步？",
          steps: [
            {
              say: "按这个顺序最省事：\n\n1. 定水电位置\n2. 量尺寸、订橱柜（大约四周）\n3. 拆旧、改水电\n4. 贴砖、装橱柜\n\n师傅周五来量尺寸，先把想放的电器列出来。",
            },
          ],
        },
      ],
      { isPinned: true },
    ),
    chat(
      "recipes",
      "奶奶的菜谱",
      [
        {
          user: "把奶奶手写的红烧肉菜谱整理成步骤。",
          steps: [
            {
              say: "整理好了，四人份：\n\n1. 五花肉 800 克切块，冷水下锅焯水。\n2. 小火炒 40 克冰糖，到琥珀色时下肉翻匀。\n3. 加黄酒、生抽、老抽、姜片和热水，水没过肉。\n4. 小火炖 70 分钟，最后大火收汁。\n\n原稿边上写着：“水要一次加够。”",
            },
            { make: [{ path: `${RECIPES}/红烧肉.md`, size: 0 }] },
          ],
        },
      ],
      { agent: "keeper" },
    ),
    chat(
      "bikes",
      "能带两个孩子的自行车",
      [
        {
          user: "想买一辆能带两个孩子的自行车，电梯门宽 80 厘米。",
          steps: [
            {
              say: "长尾款最合适，宽度和车把一样，大约 68 厘米，两个孩子坐在后面。前置货箱的多数超过 80 厘米，进不了电梯。",
            },
          ],
        },
      ],
      { agent: "scout" },
    ),
  ],
  turns: [...startTurnsAbroad, ...planTurnsAbroad, ...startTurns],
};
