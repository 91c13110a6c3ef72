import { isSimplifiedChinese } from "../tray/labels.ts";

const en = {
  title: "Agents on this computer",
  files: {
    title: "What may agents read on this computer?",
    detail:
      "Agents of your device can then list and read these files at any time, until you take it back. They can't change them.",
    everything:
      "Everything also means letters, photos and papers of all programs. Places for keys and passwords stay closed.",
    buttons: { refuse: "Nothing", folder: "A folder…", everything: "Everything" },
    choose: "Which folder may agents read?",
  },
  privatePlaces: {
    title: "Keys or passwords seem to lie in this folder",
    detail: "Agents could read them, and so sign in to your accounts.",
    buttons: { refuse: "Don't open it", open: "Open it all the same" },
  },
  tasks: {
    wants: {
      shell: "An agent wants to run a script on this computer",
      "files.list": "An agent wants to see what lies in a folder",
      "files.search": "An agent wants to look for files on this computer",
      "files.read": "An agent wants to read a file of this computer",
      "files.send": "An agent wants to send a file of this computer away",
      "files.delete": "An agent wants to put something of this computer into the bin",
      "files.create": "An agent wants to write a new file on this computer",
      "files.write": "An agent wants to replace what stands in a file",
    },
    consequences: {
      shell: "A script can do here what you can: read, change and delete files, open programs and use the internet.",
      "files.list": "It learns the names of what lies there.",
      "files.search": "It learns the names of what it finds.",
      "files.read": "It learns what stands in this file.",
      "files.send": "Whoever answers at this address then has the file.",
      "files.delete": "You can take it back from the bin.",
      "files.create": "It can’t replace anything.",
      "files.write": "What stands there now is lost.",
    },
    isPrivate: "There may be passwords, keys or letters in it.",
    startsIn: "Starts in {folder}",
    stopsAfter: "Stops after {seconds} s",
    silence: "No answer until {time} counts as no",
    refuse: "Don’t do it",
    run: "Run it once",
    allow: "Allow it once",
  },
};
type Texts = typeof en;

const zhCN: Texts = {
  title: "这台电脑上的智能体",
  files: {
    title: "智能体可以读取这台电脑上的哪些内容？",
    detail: "在您收回权限之前，您设备上的智能体可以随时列出并读取这些文件，但不能修改。",
    everything: "“全部”也包括所有程序的信件、照片和文档。存放密钥和密码的位置仍然不开放。",
    buttons: { refuse: "都不允许", folder: "选择文件夹…", everything: "全部" },
    choose: "智能体可以读取哪个文件夹？",
  },
  privatePlaces: {
    title: "此文件夹中似乎有密钥或密码",
    detail: "智能体可能会读取它们，并借此登录您的账户。",
    buttons: { refuse: "不开放", open: "仍然开放" },
  },
  tasks: {
    wants: {
      shell: "智能体想在这台电脑上运行脚本",
      "files.list": "智能体想查看某个文件夹中的内容",
      "files.search": "智能体想在这台电脑上查找文件",
      "files.read": "智能体想读取这台电脑上的文件",
      "files.send": "智能体想把这台电脑上的文件发送出去",
      "files.delete": "智能体想把这台电脑上的内容移到回收站",
      "files.create": "智能体想在这台电脑上新建文件",
      "files.write": "智能体想替换文件中的内容",
    },
    consequences: {
      shell: "脚本可以做您能做的一切：读取、修改和删除文件，打开程序并使用互联网。",
      "files.list": "它会知道那里有哪些名称。",
      "files.search": "它会知道找到的名称。",
      "files.read": "它会知道此文件的内容。",
      "files.send": "此地址的接收方将得到该文件。",
      "files.delete": "您可以从回收站中恢复。",
      "files.create": "它不会替换任何内容。",
      "files.write": "现有内容将会丢失。",
    },
    isPrivate: "其中可能有密码、密钥或信件。",
    startsIn: "起始文件夹：{folder}",
    stopsAfter: "{seconds} 秒后停止",
    silence: "在 {time} 之前没有回答即视为拒绝",
    refuse: "不执行",
    run: "运行一次",
    allow: "允许一次",
  },
};

/** What the host asks the user. No word of an agent, a device or a page stands in them but where it says so. */
export const computerTexts = (locale: string): Texts => (isSimplifiedChinese(locale) ? zhCN : en);
