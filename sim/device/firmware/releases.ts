/** What comes of installing it. */
export type Fate = "works" | "rolls-back" | "never-returns";
export type Release = { id: number; version: string; forced: boolean; fate: Fate; notes: Record<string, string> };

const NOTES = {
  en_us:
    "Photos are found faster, also by the text in them.\nAgents can wait for a file to arrive.\nYour device starts in half the time.",
  zh_cn: "照片查找更快，也能按照片里的文字查找。\n智能体可以等待文件到达。\n设备启动时间缩短一半。",
  zh_tw: "照片找得更快，也能依照片中的文字尋找。\nAI 代理可以等檔案傳到再繼續。\n裝置啟動時間縮短一半。",
  de_de:
    "Fotos lassen sich schneller finden, auch über den Text darauf.\nAgenten können auf eine Datei warten.\nDas Gerät startet doppelt so schnell.",
  fr_fr:
    "Les photos se trouvent plus vite, aussi par le texte qu’elles montrent.\nLes agents peuvent attendre un fichier.\nL’appareil démarre deux fois plus vite.",
  es_es:
    "Las fotos se encuentran antes, también por su texto.\nLos agentes pueden esperar un archivo.\nEl dispositivo arranca en la mitad de tiempo.",
  it_it:
    "Le foto si trovano prima, anche dal testo che mostrano.\nGli agenti possono attendere un file.\nIl dispositivo si avvia in metà tempo.",
  ja_jp:
    "写真がすばやく見つかり、写っている文字でも探せます。\nエージェントはファイルの到着を待てます。\n起動時間が半分になりました。",
  ko_kr:
    "사진을 더 빨리 찾고, 사진 속 글자로도 찾을 수 있어요.\n에이전트가 파일을 기다릴 수 있어요.\n기기가 두 배 빨리 시작해요.",
};

export const releaseOf = (version: string, changes: Partial<Omit<Release, "version">> = {}): Release => ({
  id: Number(version.replaceAll(".", "")),
  version,
  forced: false,
  fate: "works",
  notes: NOTES,
  ...changes,
});
