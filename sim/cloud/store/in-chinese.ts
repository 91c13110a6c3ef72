import { WORDS } from "../../device/chinese/words.ts";
import type { StoreApp } from "./catalogue.ts";

const THINGS: Record<string, string> = {
  Bread: "面包",
  Books: "图书",
  Films: "电影",
  Plants: "植物",
  Tools: "工具",
  Trips: "旅行",
  Songs: "歌曲",
  Games: "游戏",
  Shoes: "鞋子",
  Keys: "钥匙",
  Meters: "仪表",
  Letters: "信件",
};
const KINDS: Record<string, string> = {
  diary: "日记",
  counter: "计数器",
  calendar: "日历",
  list: "清单",
  map: "地图",
  planner: "计划",
  timer: "计时器",
  album: "相册",
  scales: "天平",
};

const TEXTS: Record<string, string> = {
  "Knows what grows on your window sill, and when it is thirsty.": "窗台上种了什么，什么时候该浇水，它都知道。",
  Workbench: "工作台",
  "What runs on your device, and what it needs": "设备上在运行什么，还需要什么",
  Today: "今天",
  "The day of the whole family on one page": "全家人的一天，都在一页上",
  "Soup of the day": "今日例汤",
  "Cooks with what is left in the pantry": "用储藏室里剩下的食材做菜",
  "Draws who does what on Sunday": "抽签决定周日谁做什么",
  "Bike garage": "自行车库",
  "Which bicycle needs what, and since when": "哪辆车该修什么，从什么时候开始的",
  "Birthday cakes": "生日蛋糕",
  "Who likes which cake, and when to bake it": "谁喜欢哪种蛋糕，什么时候该烤",
  "Stove log": "炉火记录",
  "Wood, ash and warm evenings": "木柴、炉灰和温暖的夜晚",
  "Boat days": "出海的日子",
  "Wind, water and who comes along": "风、水，还有谁一起去",
  Receipts: "购物小票",
  "Keeps warranties until they end": "保修期内，凭证都在",
  "Six stations and a sleep timer": "六个电台，还能定时关闭",
  "Tulip calendar": "郁金香日历",
  "When which bulb goes into the ground": "哪种球茎什么时候下地",
};

/** An app as the store in China has it. */
export function inChinese(app: StoreApp): StoreApp {
  const [thing = "", kind = ""] = app.name.split(" ");
  const made = THINGS[thing] && KINDS[kind] ? THINGS[thing] + KINDS[kind] : undefined;
  const told = (text: string) => TEXTS[text] ?? WORDS[text] ?? text;
  return {
    ...app,
    name: made ?? told(app.name),
    description: made ? `小巧好用的${made}` : told(app.description),
  };
}
