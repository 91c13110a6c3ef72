import { isSimplifiedChinese } from "../tray/labels.ts";

const en = {
  saveTo: "Save to",
  folderToUpload: "Choose a folder to upload",
  photosAndVideos: "Photos and videos",
  quit: "Quit Morvane Tolv",
  stillMoving: (count: number) =>
    `${count === 1 ? "A transfer is" : `${count} transfers are`} still running. If you quit now, what is left pauses until you go on with it.`,
  quitButtons: ["Cancel", "Quit"],
};

const zhCN: typeof en = {
  saveTo: "选择下载位置",
  folderToUpload: "选择要上传的文件夹",
  photosAndVideos: "照片和视频",
  quit: "退出客户端",
  stillMoving: (count) => `还有 ${count} 个传输任务正在进行。退出后这些任务会显示为已暂停，需要下次手动继续。`,
  quitButtons: ["取消", "退出"],
};

/** The words of the system's dialogs, in the language of the pages. */
export const dialogTexts = (locale: string): typeof en => (isSimplifiedChinese(locale) ? zhCN : en);
