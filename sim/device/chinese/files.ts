import type { FirstFile } from "../files/folder.ts";

const note = (title: string, ...lines: string[]) => `# ${title}\n\n${lines.join("\n\n")}\n`;

const SERVICE = "/data/agents/main/output/b7Kx2VtPq9Ld";
export const POWER = "/data/agents/main/output/h7RnYc4VbX9e";
export const TRIP = "/data/agents/main/output/k3PzWq8LmT2a";
export const RECIPES = "/data/agents/keeper/output/r8MwQx3ZtN7i";

const YEARS = [2024, 2025, 2026];
const repairs = ["厨房", "卫生间", "阳台", "空调", "热水器"].flatMap((place) =>
  YEARS.map((year): [string, string] => [
    `家庭/维修/${place}/${year} 年.md`,
    note(`${place}维修，${year} 年`, "做了什么、谁做的、花了多少钱，都记在这里。", `下一次检查在 ${year + 1} 年。`),
  ]),
);
const school = ["语文", "数学", "英语"].flatMap((subject) =>
  Array.from({ length: 6 }, (_, at): [string, string] => [
    `学校/${subject}/第${at + 1}周.md`,
    note(`${subject}，第 ${at + 1} 周`, "先读课文，再做三道题，最后一题可以问家长。"),
  ]),
);
const taxes = YEARS.flatMap((year): [string, string][] => [
  [
    `报税/${year}/汇总.md`,
    note(`${year} 年报税`, "当年的票据和证明都在这个文件夹里。", "专项附加扣除：子女教育、赡养老人、住房贷款。"),
  ],
  [`报税/${year}/捐款.csv`, "对象,金额\n社区图书馆,300\n山区助学,500\n"],
]);

const own = Object.fromEntries<string>([
  ...repairs,
  ...school,
  ...taxes,
  [
    "家庭/保险/房屋保险.md",
    note("房屋保险", "保单号 2041877，每年 3 月自动续保。", "水管漏水、火灾和盗窃都在保障范围内。"),
  ],
  ["家庭/保险/车险.md", note("车险", "保单号 7730215，到期日是 8 月 31 日。", "出险先打 95518，再拍照。")],
  [
    "家庭/家里的规矩.md",
    note("家里的规矩", "晚上九点后不看屏幕。", "谁最后离开谁关灯、关燃气。", "垃圾周一晚上拿下楼。"),
  ],
  ["家庭/电费/2026 年.csv", "月份,千瓦时,电费\n1 月,412,247\n2 月,388,233\n3 月,301,181\n4 月,244,146\n5 月,231,139\n"],
  [
    "旅行/小木屋/钥匙和水电.md",
    note("小木屋：钥匙和水电", "钥匙在门口第二个花盆下面的密码盒里。", "离开前关总水阀，炉子清灰。"),
  ],
  [
    "菜谱/红烧肉.md",
    note(
      "红烧肉",
      "五花肉 800 克切块，冷水下锅焯水。",
      "小火炒 40 克冰糖，下肉翻匀，加黄酒、生抽、老抽和热水。",
      "小火炖 70 分钟，大火收汁。",
    ),
  ],
  ["菜谱/番茄炒蛋.md", note("番茄炒蛋", "三个番茄、四个鸡蛋。", "蛋先炒好盛出，番茄炒出汁再倒回去，加盐和一点糖。")],
  ["菜谱/清蒸鱼.md", note("清蒸鱼", "水开后上锅，蒸 8 分钟。", "倒掉汤汁，铺葱丝，淋热油和蒸鱼豉油。")],
]);

/** What a family in China keeps on its device beside the pictures. */
export const chineseFiles: Record<string, FirstFile> = {
  ...Object.fromEntries(Object.entries(own).map(([path, text]) => [`/data/user/${path}`, text])),
  [`${SERVICE}/锅炉保养报告.md`]: note(
    "锅炉保养报告",
    "2026 年 10 月 14 日，何师傅",
    "清洗燃烧器，更换电极。水压从 1.1 调到 1.6 bar。",
    "下次保养：2027 年 10 月",
  ),
  // For whoever asks in English.
  [`${SERVICE}/boiler-service.md`]: note("Boiler service", "14 October 2026", "Next service: October 2027"),
  [`${POWER}/电费对比.csv`]: "月份,2025 年,2026 年\n10 月,231,262\n11 月,268,341\n12 月,305,398\n",
  [`${TRIP}/行李清单.md`]: note(
    "行李清单",
    "每人：泳衣、毛巾、厚外套、雨衣",
    "小雨：臂圈、一套备用衣服、小雨靴",
    "共用：防晒霜、急救包、头灯、扑克牌",
  ),
  [`${RECIPES}/红烧肉.md`]: note("奶奶的红烧肉", "水要一次加够。", "小火炖 70 分钟，最后大火收汁。"),
  "/data/memory/2026/十二月.md": note("十二月", "订了木柴，锅炉做了保养。"),
  "/data/memory/2026/十一月.md": note("十一月", "电费比去年同月多 73 元。"),
};
