import { type Language, languageOf } from "#shared/languages.ts";

type Said = Readonly<Record<"userName" | "occupation" | "workFocus", string>>;
type Line = { prompt: string; options?: string[] };

/** What the assistant says in its first talk with its owner. */
export type GuideWords = {
  userName: Line;
  assistantName: Line;
  occupation: Line;
  workFocus: Line;
  /** Said first when the owner has just told what keeps them busy. */
  understood: string;
  done: (name: string) => string;
  /** Headings in the notes about the owner. */
  titles: Said;
  greeting: (said: Said) => string;
};

const sentences = (...parts: string[]) => parts.filter(Boolean).join(" ");
const named = (name: string, before = ", ") => (name ? before + name : "");

/** A name in Latin letters stands apart. */
const san = (name: string) => (/[\w\u00c0-\u024f]$/.test(name) ? `${name} さん` : `${name}さん`);

const words: Record<Language, GuideWords> = {
  en: {
    userName: { prompt: "What should I call you?", options: ["I’d rather not say"] },
    assistantName: { prompt: "And what would you like to call me?", options: ["Tolv"] },
    occupation: {
      prompt: "What keeps you busy these days?",
      options: ["The family", "A lot of work", "Learning something new"],
    },
    workFocus: {
      prompt: "What can I take off your hands first?",
      options: ["Plan the dinners", "Sort the letters", "Keep track of dates"],
    },
    understood: "I see.",
    done: (name) => `Thank you${named(name)}.\nI know enough to begin.`,
    titles: { userName: "Goes by", occupation: "Busy with", workFocus: "Wants help with first" },
    greeting: ({ userName, occupation, workFocus }) =>
      sentences(
        `Hello${named(userName, " ")}.`,
        occupation && `I’ll keep in mind what you’re busy with: ${occupation}.`,
        workFocus
          ? `Let’s take this first: ${workFocus}. Where should I start?`
          : "Tell me whenever something needs doing.",
      ),
  },
  "zh-CN": {
    userName: { prompt: "我该怎么称呼你？", options: ["先不说"] },
    assistantName: { prompt: "你想怎么叫我？", options: ["Tolv"] },
    occupation: { prompt: "最近你主要在忙什么？", options: ["照顾家里", "工作很忙", "在学新东西"] },
    workFocus: { prompt: "我先帮你做哪件事？", options: ["安排晚餐", "整理信件", "记住日程"] },
    understood: "明白了。",
    done: (name) => `谢谢你${named(name, "，")}。\n我们可以开始了。`,
    titles: { userName: "称呼", occupation: "最近在忙", workFocus: "先帮忙做" },
    greeting: ({ userName, occupation, workFocus }) =>
      [
        `你好${named(userName, "，")}。`,
        occupation && `我记住了，你最近在忙：${occupation}。`,
        workFocus ? `我们先来做这件事：${workFocus}。从哪里开始？` : "有什么事尽管告诉我。",
      ].join(""),
  },
  "zh-TW": {
    userName: { prompt: "我該怎麼稱呼你？", options: ["先不說"] },
    assistantName: { prompt: "你想怎麼叫我？", options: ["Tolv"] },
    occupation: { prompt: "你最近主要在忙什麼？", options: ["照顧家裡", "工作很忙", "在學新東西"] },
    workFocus: { prompt: "我先幫你做哪件事？", options: ["安排晚餐", "整理信件", "記住行程"] },
    understood: "了解。",
    done: (name) => `謝謝你${named(name, "，")}。\n我們可以開始了。`,
    titles: { userName: "稱呼", occupation: "最近在忙", workFocus: "先幫忙做" },
    greeting: ({ userName, occupation, workFocus }) =>
      [
        `你好${named(userName, "，")}。`,
        occupation && `我記住了，你最近在忙：${occupation}。`,
        workFocus ? `我們先來做這件事：${workFocus}。從哪裡開始？` : "有什麼事儘管告訴我。",
      ].join(""),
  },
  de: {
    userName: { prompt: "Wie soll ich dich nennen?", options: ["Das möchte ich nicht sagen"] },
    assistantName: { prompt: "Und wie möchtest du mich nennen?", options: ["Tolv"] },
    occupation: {
      prompt: "Was beschäftigt dich gerade?",
      options: ["Die Familie", "Viel Arbeit", "Ich lerne etwas Neues"],
    },
    workFocus: {
      prompt: "Was kann ich dir zuerst abnehmen?",
      options: ["Abendessen planen", "Briefe sortieren", "An Termine denken"],
    },
    understood: "Verstehe.",
    done: (name) => `Danke${named(name)}.\nDamit kann ich anfangen.`,
    titles: { userName: "Heißt", occupation: "Beschäftigt mit", workFocus: "Möchte zuerst Hilfe bei" },
    greeting: ({ userName, occupation, workFocus }) =>
      sentences(
        `Hallo${named(userName, " ")}.`,
        occupation && `Ich merke mir, was dich beschäftigt: ${occupation}.`,
        workFocus
          ? `Fangen wir damit an: ${workFocus}. Womit soll ich beginnen?`
          : "Sag mir einfach, wenn etwas zu tun ist.",
      ),
  },
  es: {
    userName: { prompt: "¿Cómo quieres que te llame?", options: ["Prefiero no decirlo"] },
    assistantName: { prompt: "¿Y cómo quieres llamarme?", options: ["Tolv"] },
    occupation: {
      prompt: "¿En qué andas estos días?",
      options: ["La familia", "Mucho trabajo", "Aprendo algo nuevo"],
    },
    workFocus: {
      prompt: "¿Con qué te ayudo primero?",
      options: ["Planear las cenas", "Ordenar las cartas", "Recordar las citas"],
    },
    understood: "Entiendo.",
    done: (name) => `Gracias${named(name)}.\nYa sé lo suficiente para empezar.`,
    titles: { userName: "Se llama", occupation: "Está con", workFocus: "Quiere ayuda primero con" },
    greeting: ({ userName, occupation, workFocus }) =>
      sentences(
        `Hola${named(userName)}.`,
        occupation && `Tendré en cuenta en qué andas: ${occupation}.`,
        workFocus ? `Empecemos por esto: ${workFocus}. ¿Por dónde empiezo?` : "Dime cuando haya algo que hacer.",
      ),
  },
  fr: {
    userName: { prompt: "Comment dois-je vous appeler ?", options: ["Je préfère ne pas le dire"] },
    assistantName: { prompt: "Et comment voulez-vous m’appeler ?", options: ["Tolv"] },
    occupation: {
      prompt: "Qu’est-ce qui vous occupe en ce moment ?",
      options: ["La famille", "Beaucoup de travail", "J’apprends quelque chose"],
    },
    workFocus: {
      prompt: "De quoi puis-je m’occuper en premier ?",
      options: ["Prévoir les dîners", "Trier le courrier", "Retenir les rendez-vous"],
    },
    understood: "Je vois.",
    done: (name) => `Merci${named(name)}.\nJ’en sais assez pour commencer.`,
    titles: { userName: "S’appelle", occupation: "Occupations", workFocus: "À faire en premier" },
    greeting: ({ userName, occupation, workFocus }) =>
      sentences(
        `Bonjour${named(userName, " ")}.`,
        occupation && `Je retiens ce qui vous occupe : ${occupation}.`,
        workFocus
          ? `Commençons par ceci : ${workFocus}. Par où dois-je commencer ?`
          : "Dites-moi dès qu’il y a quelque chose à faire.",
      ),
  },
  it: {
    userName: { prompt: "Come vuoi che ti chiami?", options: ["Preferisco non dirlo"] },
    assistantName: { prompt: "E tu come vuoi chiamarmi?", options: ["Tolv"] },
    occupation: {
      prompt: "Cosa ti impegna in questo periodo?",
      options: ["La famiglia", "Tanto lavoro", "Imparo qualcosa di nuovo"],
    },
    workFocus: {
      prompt: "Di cosa mi occupo per prima cosa?",
      options: ["Pianificare le cene", "Sistemare la posta", "Ricordare gli appuntamenti"],
    },
    understood: "Capisco.",
    done: (name) => `Grazie${named(name)}.\nNe so abbastanza per cominciare.`,
    titles: { userName: "Si chiama", occupation: "Si occupa di", workFocus: "Vuole prima aiuto con" },
    greeting: ({ userName, occupation, workFocus }) =>
      sentences(
        `Ciao${named(userName, " ")}.`,
        occupation && `Terrò a mente cosa ti impegna: ${occupation}.`,
        workFocus ? `Cominciamo da questo: ${workFocus}. Da dove inizio?` : "Dimmi quando c’è qualcosa da fare.",
      ),
  },
  ja: {
    userName: { prompt: "何とお呼びしましょうか？", options: ["今は言いません"] },
    assistantName: { prompt: "私のことは何と呼びますか？", options: ["Tolv"] },
    occupation: {
      prompt: "最近は、どんなことでお忙しいですか？",
      options: ["家族のこと", "仕事がたくさん", "新しい勉強"],
    },
    workFocus: { prompt: "まず何をお手伝いしましょうか？", options: ["夕食の献立", "手紙の整理", "予定の管理"] },
    understood: "わかりました。",
    done: (name) => `${name ? `${san(name)}、` : ""}ありがとうございます。\nもう始められます。`,
    titles: { userName: "呼び名", occupation: "最近忙しいこと", workFocus: "最初に手伝うこと" },
    greeting: ({ userName, occupation, workFocus }) =>
      [
        `こんにちは${userName ? `、${san(userName)}` : ""}。`,
        occupation && `最近のこと、覚えておきますね：${occupation}。`,
        workFocus
          ? `まずはこれから始めましょう：${workFocus}。どこから始めますか？`
          : "何かあればいつでも言ってください。",
      ].join(""),
  },
  ko: {
    userName: { prompt: "어떻게 불러 드릴까요?", options: ["말하지 않을래요"] },
    assistantName: { prompt: "저를 뭐라고 부르고 싶으세요?", options: ["Tolv"] },
    occupation: { prompt: "요즘 무엇으로 바쁘세요?", options: ["가족", "일이 많아요", "새로운 공부"] },
    workFocus: { prompt: "무엇부터 도와드릴까요?", options: ["저녁 식단 짜기", "편지 정리", "일정 챙기기"] },
    understood: "그렇군요.",
    done: (name) => `고마워요${name ? `, ${name} 님` : ""}.\n이제 시작할 수 있어요.`,
    titles: { userName: "호칭", occupation: "요즘 바쁜 일", workFocus: "먼저 도울 일" },
    greeting: ({ userName, occupation, workFocus }) =>
      sentences(
        `안녕하세요${userName ? `, ${userName} 님` : ""}.`,
        occupation && `요즘 바쁜 일을 기억해 둘게요: ${occupation}.`,
        workFocus ? `이것부터 해요: ${workFocus}. 어디서부터 시작할까요?` : "할 일이 생기면 언제든 말해 주세요.",
      ),
  },
};

export const guideWords = (language: string): GuideWords => words[languageOf(language) ?? "en"];
