/** AI models and components of a device, as its firmware service tells them. */
export type Model = {
  id: string;
  name: Record<string, string>;
  release_notes: Record<string, string>;
  size: number;
  version: string;
  current_version: string;
  status: "update_available" | "downloading" | "installing" | "installed" | "coming_soon";
  downloaded_bytes: number;
};

/** Words in all languages of the interface, as the makers of a model or component write them. */
const LANGUAGES = ["en_us", "zh_cn", "zh_tw", "de", "es", "fr", "it", "ja", "ko"];
const words = (...texts: string[]) => Object.fromEntries(LANGUAGES.map((key, at) => [key, texts[at] ?? ""]));

export const firstModels = (): Model[] => [
  {
    id: "photo-sense",
    name: words(
      "Photo search",
      "照片搜索",
      "照片搜尋",
      "Fotosuche",
      "Búsqueda de fotos",
      "Recherche de photos",
      "Ricerca foto",
      "写真検索",
      "사진 검색",
    ),
    release_notes: words(
      "Finds pictures by what is in them.",
      "按照片内容查找。",
      "依照片內容尋找。",
      "Findet Bilder nach dem, was darauf ist.",
      "Encuentra fotos por lo que se ve en ellas.",
      "Trouve les photos par ce qu’elles montrent.",
      "Trova le foto da ciò che mostrano.",
      "写っているものから写真を探します。",
      "사진에 담긴 내용으로 사진을 찾아요.",
    ),
    size: 840e6,
    version: "2.4",
    current_version: "2.3",
    status: "update_available",
    downloaded_bytes: 0,
  },
  {
    id: "speech",
    name: words("Speech", "语音", "語音", "Sprache", "Voz", "Parole", "Voce", "音声", "음성"),
    release_notes: words(
      "Writes down what is said in meetings.",
      "记录会议中的讲话。",
      "記下會議中說的話。",
      "Schreibt mit, was in Meetings gesagt wird.",
      "Escribe lo que se dice en las reuniones.",
      "Écrit ce qui se dit en réunion.",
      "Scrive ciò che si dice nelle riunioni.",
      "会議での発言を文字にします。",
      "회의에서 한 말을 글로 옮겨요.",
    ),
    size: 1.2e9,
    version: "1.9",
    current_version: "1.8",
    status: "update_available",
    downloaded_bytes: 0,
  },
  {
    id: "faces",
    name: words(
      "People in photos",
      "照片中的人物",
      "照片中的人物",
      "Personen auf Fotos",
      "Personas en las fotos",
      "Personnes sur les photos",
      "Persone nelle foto",
      "写真の人物",
      "사진 속 인물",
    ),
    release_notes: words(
      "Knows who is in a picture.",
      "认出照片里的人。",
      "認出照片裡的人。",
      "Erkennt, wer auf einem Bild ist.",
      "Reconoce quién sale en una foto.",
      "Reconnaît qui est sur une photo.",
      "Riconosce chi c’è in una foto.",
      "誰が写っているかを見分けます。",
      "사진에 누가 있는지 알아봐요.",
    ),
    size: 310e6,
    version: "3.1",
    current_version: "3.1",
    status: "installed",
    downloaded_bytes: 310e6,
  },
];

export type Component = {
  component_id: string;
  kind: string;
  state: "available" | "downloading" | "installing" | "installed" | "failed";
  phase: string;
  installed_version: string;
  target_version: string;
  size: number;
  downloaded_bytes: number;
  display_name: Record<string, string>;
  description: Record<string, string>;
  error_code: string;
  /** What goes wrong with it, as one of the device's codes. */
  fault: string;
};

const component = (id: string, size: number, name: string[], text: string[]): Component => ({
  component_id: id,
  kind: "service",
  state: "available",
  phase: "",
  installed_version: "",
  target_version: "1.0",
  size,
  downloaded_bytes: 0,
  display_name: words(...name),
  description: words(...text),
  error_code: "",
  fault: "",
});

export const firstComponents = (): Component[] => [
  {
    ...component(
      "documents",
      180e6,
      ["Documents", "文档", "文件", "Dokumente", "Documentos", "Documents", "Documenti", "書類", "문서"],
      [
        "Reads and converts Office files.",
        "读取和转换办公文件。",
        "讀取和轉換辦公文件。",
        "Liest Office-Dateien und wandelt sie um.",
        "Lee y convierte archivos de Office.",
        "Lit et convertit les fichiers bureautiques.",
        "Legge e converte i file di Office.",
        "Office ファイルを読み取り、変換します。",
        "오피스 파일을 읽고 변환해요.",
      ],
    ),
    state: "installed",
    installed_version: "1.0",
    target_version: "1.1",
  },
  component(
    "media",
    420e6,
    [
      "Media converter",
      "媒体转换",
      "媒體轉換",
      "Medienkonverter",
      "Conversor multimedia",
      "Convertisseur multimédia",
      "Convertitore multimediale",
      "メディア変換",
      "미디어 변환",
    ],
    [
      "Converts videos so that they play on any screen.",
      "把影片转换成各种屏幕都能播放的格式。",
      "把影片轉換成各種螢幕都能播放的格式。",
      "Wandelt Videos so um, dass jeder Bildschirm sie abspielt.",
      "Convierte los vídeos para que se vean en cualquier pantalla.",
      "Convertit les vidéos pour qu’elles se lisent sur tous les écrans.",
      "Converte i video perché si vedano su ogni schermo.",
      "どの画面でも再生できる形式に動画を変換します。",
      "어느 화면에서나 재생되도록 동영상을 변환해요.",
    ],
  ),
  component(
    "timemachine",
    96e6,
    [
      "Computer backups",
      "电脑备份",
      "電腦備份",
      "Computer-Sicherungen",
      "Copias de los ordenadores",
      "Sauvegardes d’ordinateurs",
      "Backup dei computer",
      "パソコンのバックアップ",
      "컴퓨터 백업",
    ],
    [
      "Lets computers at home keep their backups here.",
      "让家里的电脑把备份存到这里。",
      "讓家裡的電腦把備份存到這裡。",
      "Computer zu Hause können ihre Sicherungen hier ablegen.",
      "Los ordenadores de casa pueden guardar aquí sus copias.",
      "Les ordinateurs de la maison peuvent garder leurs sauvegardes ici.",
      "I computer di casa possono conservare qui i loro backup.",
      "家のパソコンのバックアップをここに保存できます。",
      "집에 있는 컴퓨터의 백업을 여기에 보관해요.",
    ],
  ),
];

export const shownModels = (models: readonly Model[]) =>
  models.map((model) => ({
    ...model,
    total_bytes: model.size,
    compatible: true,
    can_download: model.status === "update_available",
    can_install: model.status === "update_available",
  }));

export const shownComponents = (components: readonly Component[]) =>
  components.map(({ fault: _fault, ...one }) => {
    const isIdle = ["available", "installed", "failed"].includes(one.state);
    return {
      ...one,
      total_bytes: one.size,
      can_install: isIdle && !one.installed_version,
      can_update: isIdle && one.installed_version !== "" && one.installed_version !== one.target_version,
      can_cancel: one.state === "downloading",
    };
  });
