import { indexed } from "../endpoints/file-index.ts";
import { sceneOf } from "../files/drawn/draw.ts";
import { MEANINGS, showsAll } from "../files/drawn/meanings.ts";
import { CORNERS, PLACES } from "../files/drawn/places.ts";
import type { FileEntry } from "../files/entry.ts";
import { indexTime } from "../files/rows.ts";
import { placeOf } from "../people/located.ts";
import { peopleOf } from "../people/people.ts";
import type { Step } from "../scenario/steps.ts";
import { LARGEST } from "./files.ts";
import { filesFound, looked, type Skill } from "./parts.ts";
import { asWritten, hasWord, listed, momentOf, numberOf, type Question, say } from "./question.ts";
import { spanOf } from "./spans.ts";

const ABOUT =
  /\b(?:photos?|pictures?|images?|pics?|snapshots?|selfies?|videos?|films?|clips?)\b|照片|图片|相片|合影|视频|录像/;
const FILMS = /\b(?:videos?|films?|clips?)\b|视频|录像/;
const OWN_WORDS =
  /^(?:photos?|pictures?|images?|pics?|snapshots?|videos?|films?|clips?|taken?|shot|照片|图片|相片|视频|录像|拍|拍摄|张照片|total|count)$/;
const MOST_SHOWN = 6;

/** What places are called in Chinese. */
const CHINESE_PLACES: Record<string, string> = {
  汉堡: "Hamburg",
  慕尼黑: "Munich",
  德国: "Germany",
  瑞士: "Switzerland",
  意大利: "Italy",
  里斯本: "Lisbon",
  葡萄牙: "Portugal",
  挪威: "Norway",
  冰岛: "Iceland",
  京都: "Kyoto",
  日本: "Japan",
  上海: "Shanghai",
  大理: "Dali",
  云南: "Yunnan",
  中国: "China",
  新西兰: "New Zealand",
  智利: "Chile",
  巴黎: "Paris",
  法国: "France",
};
const names = [...PLACES, ...CORNERS].flatMap(({ country, province, city }) => [country, province, city]);
const placeNamed = (asked: string): string | undefined =>
  names.find((name) => new RegExp(`\\b${name.toLowerCase()}\\b`).test(asked)) ??
  Object.entries(CHINESE_PLACES).find(([name]) => asked.includes(name))?.[1];

type Test = (entry: FileEntry) => boolean;

const seenThings = [...new Set(Object.values(MEANINGS).flatMap((words) => words.split(" ")))].filter((word) =>
  /\p{Script=Han}/u.test(word),
);

/** Chinese has no blanks: the names and things that the device knows are looked for in the question. */
function knownIn(asked: string, people: readonly string[]): string[] {
  const found = [...people, ...seenThings]
    .filter((word) => word && asked.includes(word))
    .toSorted((a, b) => b.length - a.length);
  return found.filter((word, at) => !found.slice(0, at).some((longer) => longer.includes(word)));
}

const TRAVEL =
  /\bwhere (?:did|were|have) we\b(?!.*\b(?:put|leave|park|store|save|keep|kept)\b)|我们去(?:了|过)?哪|去哪(?:儿|里)?(?:玩|旅游|度假)/;

/** Where people have been is seen in their pictures. */
export const travelSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { asked, device } = question;
  if (!TRAVEL.test(asked)) return undefined;
  const span = spanOf(question);
  const taken = new Map<string, number>();
  for (const entry of await indexed(device, { types: [1, 2] })) {
    const at = indexTime(entry) * 1000;
    const place = device.files.drawn?.find(entry.path)?.place;
    if (!place || (span && (at < span.from || at >= span.to))) continue;
    const { city } = placeOf([{ entry, ...place, hash: "" }]);
    if (city && city !== PLACES[0].city) taken.set(city, (taken.get(city) ?? 0) + 1);
  }
  const cities = [...taken].toSorted(([, a], [, b]) => b - a).map(([city]) => city);
  if (!cities.length) return undefined;
  const inChinese = (city: string) => Object.entries(CHINESE_PLACES).find(([, name]) => name === city)?.[0] ?? city;
  const most = cities.slice(0, 3).map((city) => say(question, city, inChinese(city)));
  return [
    looked("search_photos", {}, say(question, `${cities.length} places`, `${cities.length} 个地点`)),
    {
      say: say(
        question,
        `Going by your photos, mostly to ${listed(question, most)}.`,
        `从照片来看，主要去了${listed(question, most)}。`,
      ),
    },
  ];
};

/** Looks at what pictures show, who is on them, and where and when they were taken. */
export const photoSkill: Skill = async (question: Question): Promise<Step[] | undefined> => {
  const { asked, device, words, now } = question;
  if (!ABOUT.test(asked) || LARGEST.test(asked)) return undefined;
  const isFilm = FILMS.test(asked);
  const span = spanOf({ asked, now });
  const place = placeNamed(asked);
  const people = await peopleOf(device);
  const tests: Test[] = [];
  const wanted: string[] = [];
  const unknown: string[] = [];
  if (span) {
    tests.push((entry) => indexTime(entry) * 1000 >= span.from && indexTime(entry) * 1000 < span.to);
    wanted.push(span.said.map((word) => asWritten(question, word)).join(" "));
  }
  if (place) {
    tests.push((entry) => {
      const at = device.files.drawn?.find(entry.path)?.place;
      return at !== undefined && Object.values(placeOf([{ entry, ...at, hash: "" }])).includes(place);
    });
    wanted.push(place);
  }
  const placeWords = place?.toLowerCase().split(" ") ?? [];
  const known = question.isChinese
    ? knownIn(
        asked,
        people.clusters.map(({ name }) => name),
      )
    : [];
  for (const word of known.length ? known : words) {
    const isDone =
      OWN_WORDS.test(word) ||
      span?.said.some((one) => one === word || word.includes(one)) ||
      placeWords.includes(word) ||
      (place && CHINESE_PLACES[word] === place);
    if (isDone) continue;
    const who = people.clusters.filter(
      ({ name, relationship, hidden }) => !hidden && (hasWord(name.toLowerCase(), word) || relationship === word),
    );
    const seen = (entry: FileEntry) => {
      const picture = device.files.drawn?.find(entry.path);
      return picture ? showsAll(sceneOf(picture), word) : hasWord(entry.path.toLowerCase(), word);
    };
    if (who.length) {
      const paths = new Set(who.flatMap(({ id }) => people.facesOf(id).map(({ path }) => path)));
      tests.push(({ path }) => paths.has(path));
      wanted.push(who[0]!.name);
    } else if ((await indexed(device, { types: [1, 2] })).some(seen)) {
      tests.push(seen);
      const written = asWritten(question, word);
      wanted.push(say(question, `“${written}”`, written));
    } else unknown.push(asWritten(question, word));
  }
  const all = (await indexed(device, { types: isFilm ? [2] : [1] })).toReversed();
  const fitting = unknown.length && !tests.length ? [] : all.filter((entry) => tests.every((fits) => fits(entry)));
  const what = isFilm ? say(question, "videos", "段视频") : say(question, "photos", "张照片");
  const count = `${numberOf(question, fitting.length)} ${what}`.replace(/ (?=[段张])/, " ");
  const look = looked(
    "search_photos",
    { query: words.join(" ") },
    fitting.length ? count : say(question, "none", "没有"),
  );
  const missing = unknown.length
    ? say(
        question,
        ` I can’t tell which of them show ${listed(question, unknown)}.`,
        `我看不出哪些和“${unknown.join("、")}”有关。`,
      )
    : "";
  if (!all.length)
    return [look, { say: say(question, `There are no ${what} on this device yet.`, "这台设备上还没有照片或视频。") }];
  if (!tests.length && unknown.length) {
    const about = listed(question, unknown);
    const known = say(
      question,
      "I know people, animals, things, places and dates in them.",
      "我认识照片里的人物、动物、物品、地点和日期。",
    );
    return [
      look,
      {
        say: say(
          question,
          `I can’t tell which ${what} have to do with “${about}”. ${known}`,
          `我看不出哪些照片和“${about}”有关。${known}`,
        ),
      },
    ];
  }
  if (!fitting.length) {
    const about = listed(question, [...wanted, ...unknown]);
    return [
      look,
      { say: say(question, `I found no ${what} for ${about}.`, `没有找到符合“${about}”的${what.slice(1)}。`) },
    ];
  }
  const inThem = new Set(/^who\b|谁/.test(asked) ? fitting.map(({ path }) => path) : []);
  const seenPeople = people.clusters.filter(
    ({ id, name, hidden }) => inThem.size && name && !hidden && people.facesOf(id).some(({ path }) => inThem.has(path)),
  );
  const who = seenPeople.length
    ? say(
        question,
        `I see ${listed(
          question,
          seenPeople.map(({ name }) => name),
        )} in them. `,
        `照片里有${listed(
          question,
          seenPeople.map(({ name }) => name),
        )}。`,
      )
    : "";
  const newest = fitting[0]!;
  const taken = indexTime(newest) > 0 ? momentOf(question, indexTime(newest) * 1000, true) : "";
  const about = wanted.length
    ? say(question, ` for ${listed(question, wanted)}`, `符合“${listed(question, wanted)}”`)
    : "";
  const told = say(
    question,
    `There are ${count}${about}.${taken && ` The latest is from ${taken}.`}${missing}`,
    `${about ? `有 ${count}${about}` : `一共有 ${count}`}。${taken && `最近的一${what.slice(0, 1)}拍于${taken}。`}${missing}`,
  );
  return [look, filesFound(fitting.slice(0, MOST_SHOWN)), { say: who + told }];
};
