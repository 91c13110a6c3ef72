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

const both = (en_us: string, zh_cn: string) => ({ en_us, zh_cn });

export const firstModels = (): Model[] => [
  {
    id: "photo-sense",
    name: both("Photo search", "照片搜索"),
    release_notes: both("Finds pictures by what is in them.", "按照片内容查找。"),
    size: 840e6,
    version: "2.4",
    current_version: "2.3",
    status: "update_available",
    downloaded_bytes: 0,
  },
  {
    id: "speech",
    name: both("Speech", "语音"),
    release_notes: both("Writes down what is said in meetings.", "记录会议中的讲话。"),
    size: 1.2e9,
    version: "1.9",
    current_version: "1.8",
    status: "update_available",
    downloaded_bytes: 0,
  },
  {
    id: "faces",
    name: both("People in photos", "照片中的人物"),
    release_notes: both("Knows who is in a picture.", "认出照片里的人。"),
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

const component = (id: string, size: number, name: [string, string], text: [string, string]): Component => ({
  component_id: id,
  kind: "service",
  state: "available",
  phase: "",
  installed_version: "",
  target_version: "1.0",
  size,
  downloaded_bytes: 0,
  display_name: both(...name),
  description: both(...text),
  error_code: "",
  fault: "",
});

export const firstComponents = (): Component[] => [
  {
    ...component("documents", 180e6, ["Documents", "文档"], ["Reads and turns office files.", "读取和转换办公文件。"]),
    state: "installed",
    installed_version: "1.0",
    target_version: "1.1",
  },
  component(
    "media",
    420e6,
    ["Media converter", "媒体转换"],
    ["Turns films into a form that every screen plays.", "把影片转换成各种屏幕都能播放的格式。"],
  ),
  component(
    "timemachine",
    96e6,
    ["Computer backups", "电脑备份"],
    ["Lets computers at home keep their backups here.", "让家里的电脑把备份存到这里。"],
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
