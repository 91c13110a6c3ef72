import { trimEnd } from "#shared/trim-end.ts";

const CHINESE =
  /^(?:现在|你可以|您可以|请|請|直接)*(?:[点點](?:[击擊]|一下)?|按下?)(?:屏幕|螢幕|页面|頁面)?的?(?:下方|下面|底部)的?按[钮鈕](?:就|即可|可以|能|直接)*(?:[开開]始(?:使用|体验|體驗)?|[进進]入工作台)[了啦吧哦呀]*$/;
const ENGLISH =
  /^(?:(?:now|just|please|you can)\s+)*(?:click|tap|press|use) (?:the )?button (?:below|at the bottom) to (?:get started|start using it|enter (?:your|the) workspace)$/;

/** Whether a model takes the talk for finished and sends the user on. A question about a button isn't that. */
export function guideHasStartInstruction(text: string): boolean {
  const line = trimEnd(text.trim(), "。.!！～~")
    .toLowerCase()
    .split(/[。.!！\n]/)
    .at(-1)!;
  const directive = line
    .split(/[，,：:]/)
    .at(-1)!
    .trim();
  return CHINESE.test(directive) || ENGLISH.test(directive);
}
