import type { PictureText } from "../picture-reader.ts";
import { type Block, block, joinLines, renderWechatBlocks, type Speaker } from "./blocks.ts";
import {
  type Box,
  clamp,
  type Colour,
  type ColourBuffer,
  crop,
  distance,
  isNeutral,
  type Lookup,
  lookupIn,
} from "./buffers.ts";
import { dominantBackground, imageText, matchingSegments, tapEvent } from "./evidence.ts";
import { bodyBox, chromeLimits, findWechatBody, isInside } from "./layout.ts";
import { headerTitle, type Item } from "./title.ts";

/** What stands behind an application's name when its windows hold conversations that can be told apart. */
export const isWechat = (app: string): boolean => /wechat|weixin|微信/i.test(app);

type Bubble = { left: number; right: number; top: number; bottom: number; colour: Colour };
type View = { px: Lookup; width: number; height: number; background: Colour; top: number; bottom: number };

/** Flat colour all around a line, bounded by the bare background: a bubble, or a quote. */
function bubbleAround({ px, width, background, top, bottom }: View, [x, y, w, h]: Box): Bubble | undefined {
  const beside = clamp(Math.round(x - 0.3 * h), 0, width - 1);
  const middle = clamp(Math.round(y + h / 2), top, bottom - 1);
  const colour = px(beside, middle);
  if (distance(colour, background) <= 3) return undefined;
  const run = matchingSegments(px, width, middle, colour, 1.5 * h).find(([a, b]) => a <= beside && b > beside);
  if (!run || run[1] < x + w || run[0] < 2 || run[1] > width - 2) return undefined;
  const [left, right] = run;
  // The padding at its left edge has no letters.
  const column = clamp(Math.round(left + Math.max(3, 0.25 * h)), 0, width - 1);
  const isIn = (row: number) => distance(px(column, row), colour) <= 3;
  let [from, to] = [middle, middle];
  while (from > top && isIn(from - 1)) from--;
  while (to < bottom - 1 && isIn(to + 1)) to++;
  return { left, right, top: from, bottom: to + 1, colour };
}

const isSameBubble = (one: Bubble, other: Bubble) =>
  Math.abs(one.top - other.top) <= 2 &&
  Math.abs(one.bottom - other.bottom) <= 2 &&
  Math.abs(one.left - other.left) <= 4;

/** A picture of whoever speaks stands beside their bubble, with its upper edge where the bubble has its own. */
function hasFace(
  { px, background, width, top, bottom }: View,
  bubble: Bubble,
  side: "left" | "right",
  h: number,
): boolean {
  const reach = 4 * h;
  const [from, to] =
    side === "left"
      ? [Math.max(0, bubble.left - reach), bubble.left - 4]
      : [bubble.right + 4, Math.min(width, bubble.right + reach)];
  const partIn = (row: number) => {
    if (row < top || row >= bottom) return 0;
    let hits = 0;
    for (let x = Math.round(from); x < to; x += 2) if (distance(px(x, row), background) > 12) hits++;
    return (hits * 2) / h;
  };
  const rows = [0.5, 1, 1.4].map((part) => partIn(Math.round(bubble.top + part * h)));
  const above = partIn(Math.round(bubble.top - 0.6 * h));
  return rows.every((part) => part >= 1) && above < 0.5;
}

/** Words fill a bubble up to its padding; a picture has them anywhere. */
function isFilled(bubble: Bubble, items: readonly Item[], h: number): boolean {
  const boxes = items.map(([, box]) => box);
  const [left, top] = [Math.min(...boxes.map(([x]) => x)), Math.min(...boxes.map(([, y]) => y))];
  const right = Math.max(...boxes.map(([x, , w]) => x + w));
  const bottom = Math.max(...boxes.map(([, y, , own]) => y + own));
  return (
    left - bubble.left <= 1.5 * h &&
    bubble.right - right <= 2 * h &&
    top - bubble.top <= 1.3 * h &&
    bubble.bottom - bottom <= 1.3 * h
  );
}

function speakerOf(
  view: View,
  bubble: Bubble,
  items: readonly Item[],
  h: number,
): { speaker: Speaker; evidence: string } | undefined {
  if (!isFilled(bubble, items, h)) return undefined;
  const [left, right] = [hasFace(view, bubble, "left", h), hasFace(view, bubble, "right", h)];
  const [before, after] = [bubble.left, view.width - bubble.right];
  // The user's own bubbles lie at the right; nobody else's are coloured.
  if (right && !left && after < before) return { speaker: "self", evidence: "bubble_beside_own_picture" };
  if (left && !right && before < after && isNeutral(bubble.colour))
    return { speaker: "other", evidence: "bubble_beside_other_picture" };
  return undefined;
}

type Group = { bubble: Bubble | undefined; items: Item[] };

function blocksOf(view: View, lines: readonly Item[]): Block[] {
  const groups: Group[] = [];
  for (const item of lines.toSorted(([, one], [, other]) => one[1] - other[1] || one[0] - other[0])) {
    const bubble = bubbleAround(view, item[1]);
    const known = bubble && groups.find((group) => group.bubble && isSameBubble(group.bubble, bubble));
    if (known) known.items.push(item);
    else groups.push({ bubble, items: [item] });
  }
  return groups.map(({ bubble, items }, at) => {
    const text = joinLines(items);
    const [value, box] = items[0]!;
    const h = box[3];
    const [{ px, width, height, background }] = [view];
    const spoken = bubble && speakerOf(view, bubble, items, h);
    if (spoken) return block(text, spoken.speaker, "message", spoken.evidence);
    const above = groups[at - 1]?.bubble;
    const isBelow = above && bubble && bubble.top - above.bottom >= 0 && bubble.top - above.bottom <= 1.2 * h;
    if (isBelow && isNeutral(bubble.colour) && isFilled(bubble, items, h))
      return block(text, "unknown", "quote", "box_below_bubble");
    if (!bubble && tapEvent(px, width, height, box, value, background))
      return block(text, "system", "system", "centred_notice");
    if (imageText(px, width, height, box, background)) return block(text, "unknown", "image_text", "words_on_picture");
    return block(text);
  });
}

export type WechatContext = { text: string; title: string; flags: string[] };

/** Who wrote what in a window, from what can be seen in it. Nobody is guessed. */
function prepareWechatContext(buffer: ColourBuffer, lines: readonly Item[]): WechatContext {
  const region = findWechatBody(buffer);
  const flags = region.uncertain ? ["body_region_uncertain"] : [];
  const body = bodyBox([region.x1, region.y1, region.x2, region.y2], buffer);
  if (!body) return { text: "", title: "", flags };
  const pane = crop(buffer, ...body);
  const px = lookupIn(pane);
  const { header, composer } = chromeLimits(px, pane.width, pane.height);
  const title = headerTitle(lines, body, header);
  const inPane = lines
    .filter(([, box]) => isInside(box, [body[0], body[1] + header, body[2], body[1] + composer]))
    .map(([text, [x, y, w, h]]): Item => [text, [x - body[0], y - body[1], w, h]]);
  const background = dominantBackground(px, pane.width, pane.height);
  const view = { px, width: pane.width, height: pane.height, background, top: header, bottom: composer };
  const blocks = blocksOf(view, inPane);
  // Without a single one that is certain, it isn't known to be a conversation at all.
  const isKnown = blocks.some(({ confidence }) => confidence === "high");
  return { text: isKnown ? renderWechatBlocks(blocks, title) : "", title, flags };
}

/** Undefined when the words say more as they were read. */
export function runWechatAttribution(
  picture: ColourBuffer,
  { lines }: Pick<PictureText, "lines">,
): { text: string; meta: { wechat: Record<string, unknown> } } | undefined {
  const items = lines.map(({ text, box }): Item => [text, box]);
  const { text, title, flags } = prepareWechatContext(picture, items);
  if (!text.trim()) return undefined;
  const titled = title ? { title, title_source: "header_ocr", title_confidence: "high" } : { title: null };
  return { text, meta: { wechat: { v: 1, ...titled, flags } } };
}
