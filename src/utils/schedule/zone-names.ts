/** What browsers still call by a name that its people have given up. */
const TODAY: Readonly<Record<string, string>> = {
  "Africa/Asmera": "Asmara",
  "America/Coral_Harbour": "Atikokan",
  "America/Godthab": "Nuuk",
  "Asia/Calcutta": "Kolkata",
  "Asia/Katmandu": "Kathmandu",
  "Asia/Rangoon": "Yangon",
  "Asia/Ho_Chi_Minh": "Ho Chi Minh City",
  "Asia/Saigon": "Ho Chi Minh City",
  "Atlantic/Faeroe": "Faroe",
  "Europe/Kiev": "Kyiv",
  "Pacific/Ponape": "Pohnpei",
};
/** The same for those who know only the former name, and large cities that give no zone its name. */
const ALSO: Readonly<Record<string, string>> = {
  "Africa/Asmara": "asmera",
  "America/Los_Angeles": "san francisco seattle 旧金山 舊金山 西雅图 西雅圖",
  "America/New_York": "washington boston 华盛顿 華盛頓 波士顿 波士頓",
  "America/Nuuk": "godthab",
  "Asia/Calcutta": "delhi mumbai bangalore 新德里 孟买 孟買",
  "Asia/Ho_Chi_Minh": "saigon hanoi 胡志明市 河内 河內",
  "Asia/Kathmandu": "katmandu",
  "Asia/Kolkata": "calcutta delhi mumbai bangalore 新德里 孟买 孟買",
  "Asia/Saigon": "hanoi 胡志明市 河内 河內",
  "Asia/Seoul": "서울 首尔 首爾 ソウル",
  "Asia/Shanghai": "beijing peking guangzhou shenzhen 上海 北京 广州 廣州 深圳 杭州 成都 중국 상하이 베이징",
  "Asia/Taipei": "台北 臺北 타이베이",
  "Asia/Tokyo": "osaka 東京 东京 大阪 도쿄 오사카",
  "Asia/Yangon": "rangoon",
  "Europe/Berlin": "munich münchen hamburg frankfurt 柏林 慕尼黑",
  "Europe/Kyiv": "kiev 基辅 基輔",
  "Europe/Kiev": "基辅 基輔",
  "Europe/London": "伦敦 倫敦 ロンドン 런던",
  "Europe/Paris": "巴黎 パリ 파리",
};

/** The place that gives a zone its name, as it is called today. */
export const zonePlace = (zone: string): string => TODAY[zone] ?? (zone.split("/").pop() ?? zone).replaceAll("_", " ");

/** All by which people look for a zone, in small letters; the browser knows its country or city in their language. */
export function zoneWords(zone: string, locale: string): string {
  const parts = new Intl.DateTimeFormat(locale, { timeZone: zone, timeZoneName: "shortGeneric" }).formatToParts(0);
  const own = parts.find(({ type }) => type === "timeZoneName")?.value;
  return [zone.replaceAll("_", " "), zonePlace(zone), own, ALSO[zone]].filter(Boolean).join(" ").toLowerCase();
}
