/** What a device's models would see in each scene. */
export const MEANINGS: Record<string, string> = {
  autumn: "autumn road trees leaves 秋天 树叶 公路",
  avenue: "autumn avenue trees walk leaves 秋天 林荫道 散步",
  balloons: "hot air balloons sky 热气球 天空",
  bay: "sea seaside bay sailing white houses summer 海湾 大海 海边 夏天",
  bikes: "two bikes bicycles meadow 自行车 草地",
  blossom: "cherry blossom spring flowers 樱花 春天 花",
  breakfast: "breakfast coffee croissant 早餐 咖啡",
  butterfly: "orange butterfly flower 蝴蝶",
  campfire: "campfire fire night 篝火 夜晚",
  car: "red car trip luggage 红色的车 旅行",
  cat: "cat sleeping 猫",
  "cat-sill": "grey cat window 猫 窗",
  "city-night": "city night lights moon 城市 夜晚",
  "dog-jetty": "dog lake 狗 湖",
  ducks: "duck ducklings water 鸭子 小鸭",
  dunes: "beach dunes sea seaside 海滩 海边 沙丘",
  "forest-light": "forest trees light 森林",
  hill: "hill sunset people 山丘 日落",
  "hut-path": "mountain hut path 山 小屋",
  "ice-cream": "ice cream summer 冰淇淋 夏天",
  "ines-lake": "woman sunset lake portrait 女人 日落",
  "jun-market": "woman market portrait 女人 市场",
  kitchen: "kitchen sink apples 厨房",
  "lake-dawn": "lake dawn boat mist 湖 湖边 黎明 船",
  "lake-noon": "lake jetty mountains 湖 湖边 码头",
  meadow: "red poppies meadow flowers 罂粟花 草地",
  "mia-meadow": "girl straw hat meadow 女孩 草帽",
  north: "northern lights aurora night 极光 夜晚",
  picnic: "picnic watermelon bread 野餐 西瓜",
  "pumpkin-soup": "pumpkin soup food 南瓜汤",
  "rain-window": "rain window 雨 窗",
  receipt: "receipt paper shopping 收据",
  rowboat: "red boat rowing water 红色的船 划船",
  "ruth-cake": "birthday cake grandmother candles party 生日蛋糕 奶奶 生日",
  "ruth-dog": "grandmother dog garden 奶奶 狗",
  "ruth-hat": "grandmother hat garden 奶奶 帽子",
  sails: "sailing boat sea seaside 帆船 大海 海边",
  selfie: "father girl selfie lake 爸爸 女孩 自拍",
  "snow-house": "snow house winter night 雪 房子 冬天",
  stove: "stove fire wood 炉子 火",
  sunflowers: "sunflowers summer 向日葵 夏天",
  sunset: "sunset lake red sky 日落 湖 湖边",
  "tent-stars": "tent stars night camping 帐篷 星星",
  "theo-kite": "boy kite wind 男孩 风筝",
  tram: "yellow tram city 电车 城市",
  tulips: "tulips flowers vase 郁金香 花",
  "two-on-the-jetty": "two people jetty sunset 两个人 码头 日落",
  waterfall: "waterfall rocks 瀑布",
};

/** Whether everything that is asked for can be seen. */
export function showsAll(scene: string, question: string): boolean {
  const seen = (MEANINGS[scene] ?? "").split(" ");
  const words = question
    .toLowerCase()
    .split(/[\s,，、]+/)
    .filter(Boolean);
  return words.length > 0 && words.every((word) => seen.some((one) => one.startsWith(word) || one === `${word}s`));
}
