import { isSimplifiedChinese } from "../tray/labels.ts";

const en = {
  files: {
    title: "What may agents read on this computer?",
    message:
      "Agents of your device can then list and read these files at any time, until you take it back. They can't change them.",
    everything:
      "Everything also means letters, photos and papers of all programs. Places for keys and passwords stay closed.",
    buttons: { refuse: "Nothing", folder: "A folder…", everything: "Everything" },
    choose: "Which folder may agents read?",
  },
  privatePlaces: {
    title: "Keys or passwords seem to lie in this folder",
    message: "Agents could read them, and so sign in to your accounts.",
    buttons: { refuse: "Don't open it", open: "Open it all the same" },
  },
};
type Texts = typeof en;

const zhCN: Texts = {
  files: {
    title: "智能体可以读取这台电脑上的哪些内容？",
    message: "在您收回权限之前，您设备上的智能体可以随时列出并读取这些文件，但不能修改。",
    everything: "“全部”也包括所有程序的信件、照片和文档。存放密钥和密码的位置仍然不开放。",
    buttons: { refuse: "都不允许", folder: "选择文件夹…", everything: "全部" },
    choose: "智能体可以读取哪个文件夹？",
  },
  privatePlaces: {
    title: "此文件夹中似乎有密钥或密码",
    message: "智能体可能会读取它们，并借此登录您的账户。",
    buttons: { refuse: "不开放", open: "仍然开放" },
  },
};

/** What the host asks the user. No word of an agent, a device or a page stands in them but where it says so. */
export const computerTexts = (locale: string): Texts => (isSimplifiedChinese(locale) ? zhCN : en);
