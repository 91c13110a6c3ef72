import type { Language } from "#shared/languages.ts";
import { proposed } from "./demo-reply-cards.ts";
import type { Scenario, Step } from "./steps.ts";

/** A word of the question, what was looked for, and the answer. */
type Told = readonly [when: string, query: string, say: string];

/** What a new chat suggests, in the languages in which an answer is only a text. */
const told: Partial<Record<Language, readonly [dinners: Told, letters: Told, report: Told]>> = {
  "zh-TW": [
    [
      "晚餐",
      "儲藏室",
      "家裡的食材夠做五頓晚餐：\n\n1. **週一** 滷肉飯，配青菜\n2. **週二** 番茄蛋麵\n3. **週三** 馬鈴薯燉牛肉\n4. **週四** 香菇炊飯\n5. **週五** 冬瓜排骨湯\n\n只需要再買青菜和蔥。",
    ],
    [
      "掃描的信件",
      "Scans",
      "週一以來有三封信：\n\n- **學校：** 1 月 20 日全班參觀博物館，回條要在週五前交。\n- **自來水公司：** 1 月 14 日 8 點到 12 點來抄表，家裡需要有人。\n- **保險公司：** 房屋保單會在三月自動續約。\n\n只有學校的回條比較急。",
    ],
    [
      "保養報告",
      "鍋爐",
      "最近一次保養是 **2026 年 10 月 14 日**。鍋爐狀態正常，水壓已調到 1.6 bar。下次保養在 2027 年 10 月。",
    ],
  ],
  de: [
    [
      "Abendessen",
      "Vorräte",
      "Für fünf Abende reicht, was da ist:\n\n1. **Montag** Linsensuppe\n2. **Dienstag** Kartoffelgratin\n3. **Mittwoch** Nudeln mit Tomaten und Thunfisch\n4. **Donnerstag** Reispfanne mit Bohnen\n5. **Freitag** Pfannkuchen\n\nEs fehlen nur Zwiebeln und Milch.",
    ],
    [
      "Briefe",
      "Scans",
      "Seit Montag sind drei Briefe gekommen:\n\n- **Schule:** Mias Klasse geht am 20. Januar ins Museum. Zettel und 8 € müssen bis Freitag da sein.\n- **Wasserwerk:** Der Zähler wird am 14. Januar zwischen 8 und 12 Uhr abgelesen, es muss also jemand zu Hause sein.\n- **Versicherung:** Der Vertrag für das Haus verlängert sich im März von selbst.\n\nEilig ist nur der Zettel für die Schule.",
    ],
    [
      "Wartungsbericht",
      "Heizung",
      "Die letzte Wartung war am **14. Oktober 2026**. Die Heizung ist in Ordnung, der Druck wurde auf 1,6 bar erhöht. Die nächste Wartung steht im Oktober 2027 an.",
    ],
  ],
  es: [
    [
      "cenas",
      "despensa",
      "Con lo que hay salen cinco cenas:\n\n1. **Lunes** sopa de lentejas\n2. **Martes** tortilla de patatas\n3. **Miércoles** pasta con tomate y atún\n4. **Jueves** arroz con alubias\n5. **Viernes** crepes\n\nSolo faltan cebollas y leche.",
    ],
    [
      "cartas",
      "Scans",
      "Desde el lunes han llegado tres cartas:\n\n- **Colegio:** la clase de Mia va al museo el 20 de enero. La autorización y 8 € hay que entregarlos antes del viernes.\n- **Agua:** leen el contador el 14 de enero entre las 8 y las 12, así que alguien tiene que estar en casa.\n- **Seguro:** la póliza de la casa se renueva sola en marzo.\n\nSolo corre prisa la autorización del colegio.",
    ],
    [
      "informe de revisión",
      "caldera",
      "La última revisión fue el **14 de octubre de 2026**. La caldera está bien; se subió la presión a 1,6 bar. La próxima toca en octubre de 2027.",
    ],
  ],
  fr: [
    [
      "dîners",
      "placard",
      "Il y a de quoi faire cinq dîners :\n\n1. **Lundi** soupe de lentilles\n2. **Mardi** gratin de pommes de terre\n3. **Mercredi** pâtes à la tomate et au thon\n4. **Jeudi** riz aux haricots\n5. **Vendredi** crêpes\n\nIl manque seulement des oignons et du lait.",
    ],
    [
      "courrier",
      "Scans",
      "Trois lettres sont arrivées depuis lundi :\n\n- **École :** la classe de Mia va au musée le 20 janvier. L’autorisation et 8 € sont à rendre avant vendredi.\n- **Eau :** le compteur sera relevé le 14 janvier entre 8 h et 12 h, il faut donc quelqu’un à la maison.\n- **Assurance :** le contrat de la maison se renouvelle tout seul en mars.\n\nSeule l’autorisation pour l’école est urgente.",
    ],
    [
      "rapport d’entretien",
      "chaudière",
      "Le dernier entretien date du **14 octobre 2026**. La chaudière est en bon état ; la pression a été remontée à 1,6 bar. Le prochain est prévu en octobre 2027.",
    ],
  ],
  it: [
    [
      "cene",
      "dispensa",
      "Con quello che c’è si fanno cinque cene:\n\n1. **Lunedì** zuppa di lenticchie\n2. **Martedì** patate gratinate\n3. **Mercoledì** pasta al pomodoro e tonno\n4. **Giovedì** riso e fagioli\n5. **Venerdì** crêpes\n\nMancano solo cipolle e latte.",
    ],
    [
      "lettere",
      "Scans",
      "Da lunedì sono arrivate tre lettere:\n\n- **Scuola:** la classe di Mia va al museo il 20 gennaio. Il modulo e 8 € vanno consegnati entro venerdì.\n- **Acqua:** il 14 gennaio tra le 8 e le 12 leggono il contatore, quindi qualcuno deve essere a casa.\n- **Assicurazione:** la polizza della casa si rinnova da sola a marzo.\n\nDi urgente c’è solo il modulo per la scuola.",
    ],
    [
      "rapporto di manutenzione",
      "caldaia",
      "L’ultima manutenzione è del **14 ottobre 2026**. La caldaia è a posto; la pressione è stata portata a 1,6 bar. La prossima è prevista per ottobre 2027.",
    ],
  ],
  ja: [
    [
      "夕食",
      "食品庫",
      "家にある食材で5日分の夕食が作れます。\n\n1. **月曜日** 肉じゃが\n2. **火曜日** トマトとツナのパスタ\n3. **水曜日** 豆カレー\n4. **木曜日** きのこの炊き込みご飯\n5. **金曜日** お好み焼き\n\n足りないのは玉ねぎと牛乳だけです。",
    ],
    [
      "手紙",
      "Scans",
      "月曜日から手紙が3通届いています。\n\n- **学校：** 1月20日にミアのクラスが博物館へ行きます。同意書は金曜日までに提出です。\n- **水道局：** 1月14日の8時から12時に検針があります。誰かが家にいる必要があります。\n- **保険会社：** 家の保険は3月に自動で更新されます。\n\n急ぐのは学校の同意書だけです。",
    ],
    [
      "点検報告書",
      "給湯器",
      "最後の点検は **2026年10月14日** です。給湯器に異常はなく、圧力を1.6 bar に上げました。次の点検は2027年10月です。",
    ],
  ],
  ko: [
    [
      "저녁 식단",
      "식료품",
      "집에 있는 재료로 다섯 번은 저녁을 차릴 수 있어요.\n\n1. **월요일** 감자조림과 밥\n2. **화요일** 토마토 참치 파스타\n3. **수요일** 콩 카레\n4. **목요일** 버섯밥\n5. **금요일** 부침개\n\n양파와 우유만 사면 돼요.",
    ],
    [
      "편지",
      "Scans",
      "월요일부터 편지가 세 통 왔어요.\n\n- **학교:** 1월 20일에 미아네 반이 박물관에 가요. 동의서는 금요일까지 내야 해요.\n- **수도 회사:** 1월 14일 8시에서 12시 사이에 검침하러 와요. 집에 누가 있어야 해요.\n- **보험사:** 집 보험은 3월에 자동으로 갱신돼요.\n\n급한 것은 학교 동의서뿐이에요.",
    ],
    [
      "점검 보고서",
      "보일러",
      "마지막 점검은 **2026년 10월 14일**이에요. 보일러는 정상이고 압력을 1.6 bar로 올렸어요. 다음 점검은 2027년 10월이에요.",
    ],
  ],
};

export const startTurnsAbroad: Scenario["turns"] = Object.values(told).flatMap((answers) =>
  answers.map(([when, query, say]) => {
    const steps: Step[] = [{ tool: "search_files", args: { query }, takes: 700, result: query }, { say }];
    return { when, repeat: true, steps };
  }),
);

/** What each weekday is to begin with: when, what the agent says, and the name and the words of the task. */
const plans: readonly (readonly [when: string, say: string, name: string, prompt: string])[] = [
  [
    "每個工作日早上",
    "沒問題，我會這樣安排：",
    "今天的安排",
    "看一下家人的行事曆、天氣和帳單，用五行告訴我們今天的安排。",
  ],
  [
    "Werktag",
    "Gern. So würde ich es einplanen:",
    "Was heute ansteht",
    "Sieh in die Kalender, aufs Wetter und in die Rechnungen, und sag uns in fünf Zeilen, was ansteht.",
  ],
  [
    "De lunes a viernes",
    "Claro. Lo programaría así:",
    "Lo que hay para hoy",
    "Mira los calendarios, el tiempo y las facturas, y dinos en cinco líneas qué hay para el día.",
  ],
  [
    "En semaine",
    "Volontiers. Voici ce que je planifierais :",
    "Le programme du jour",
    "Regarde les agendas, la météo et les factures, et dis-nous en cinq lignes ce qui est prévu.",
  ],
  [
    "giorni feriali",
    "Volentieri. Lo pianificherei così:",
    "Il programma del giorno",
    "Guarda i calendari, il meteo e le bollette, e dicci in cinque righe cosa c’è in programma.",
  ],
  [
    "平日の朝",
    "わかりました。このように予定します。",
    "今日の予定",
    "カレンダー、天気、請求書を見て、今日の予定を5行で教えて。",
  ],
  [
    "평일 아침",
    "좋아요. 이렇게 예약할게요.",
    "오늘 일정",
    "캘린더와 날씨, 청구서를 보고 오늘 일정을 다섯 줄로 알려 줘.",
  ],
];

export const planTurnsAbroad: Scenario["turns"] = plans.map(([when, say, name, prompt]) => {
  const task = { mode: "create", name, schedule: "0 7 * * 1-5", prompt, deliver: { mode: "origin" } };
  return { when, repeat: true, steps: [{ say: `${say}\n\n${proposed(task)}` }] };
});
