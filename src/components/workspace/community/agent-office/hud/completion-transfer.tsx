import { MessageSquare } from "lucide-react";
import { useEffect, useRef } from "react";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";
import { officeCompletionTransferFrame } from "./completion-frame.ts";

/** So far behind an answer its trail ends. */
const TRAIL_MS = 110;

/** Where one reads what an agent has said: its window, or else its row. */
function cardOf(hud: Element, agentId: string): DOMRect | undefined {
  const cards = hud.querySelectorAll(`[data-office-answers-of="${CSS.escape(agentId)}"]`);
  const card = [...cards].findLast((one) => one.getClientRects().length > 0);
  const dock = card?.closest("[data-office-activity-dock]")?.getBoundingClientRect();
  const own = card?.getBoundingClientRect();
  const isOutside = own && dock && (own.top < dock.top || own.bottom > dock.bottom);
  return isOutside ? dock : own;
}

interface OfficeCompletionTransferProps {
  agentId: string;
  answer: string;
  scene: TownSceneAdapter;
}
/** Shows once who has just finished, and where the answer is. */
export function OfficeCompletionTransfer({ agentId, answer, scene }: OfficeCompletionTransferProps) {
  const layer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const own = layer.current!;
    const [shout, trail, reply, pulse] = [...own.children] as HTMLElement[];
    const begun = performance.now();
    let mouth: { x: number; y: number } | null = null;
    const draw = () => {
      mouth = scene.mouthOf(agentId) ?? mouth;
      const hud = own.parentElement!;
      const card = cardOf(hud, agentId);
      const { left, top } = hud.getBoundingClientRect();
      const passed = performance.now() - begun;
      own.hidden = !mouth || !card;
      if (!mouth || !card) return;
      const target = { x: card.left - left + card.width / 2, y: card.top - top + Math.min(28, card.height / 2) };
      const now = officeCompletionTransferFrame(mouth, target, passed);
      for (const [element, { x, y, opacity, scale }] of [
        [shout!, now.shout],
        [reply!, now.reply],
      ] as const)
        Object.assign(element.style, {
          opacity,
          transform: `translate(${x}px, ${y}px) translate(-50%, -50%) scale(${scale})`,
        });
      const before = officeCompletionTransferFrame(mouth, target, passed - TRAIL_MS).reply;
      const [dx, dy] = [now.reply.x - before.x, now.reply.y - before.y];
      Object.assign(trail!.style, {
        opacity: now.trailOpacity,
        width: `${Math.hypot(dx, dy)}px`,
        transform: `translate(${before.x}px, ${before.y}px) rotate(${Math.atan2(dy, dx)}rad)`,
      });
      Object.assign(pulse!.style, {
        opacity: now.panelPulse,
        left: `${card.left - left}px`,
        top: `${card.top - top}px`,
        width: `${card.width}px`,
        height: `${card.height}px`,
      });
      own.hidden = now.complete;
      if (!now.complete) frame = requestAnimationFrame(draw);
    };
    let frame = requestAnimationFrame(draw);
    return () => cancelAnimationFrame(frame);
  }, [agentId, scene]);
  return (
    <div
      ref={layer}
      aria-hidden
      hidden
      data-office-completion={agentId}
      className="pointer-events-none absolute inset-0 z-6 *:absolute *:top-0 *:left-0"
    >
      <div className="grid size-8 place-items-center rounded-full bg-brand text-on-brand shadow-float">
        <MessageSquare className="size-4" />
      </div>
      <div className="h-0.5 origin-left rounded-full bg-linear-to-r from-transparent to-brand" />
      <div
        dir="auto"
        className="max-w-48 truncate rounded-control bg-elevated px-2.5 py-1.5 text-footnote shadow-float"
      >
        {answer}
      </div>
      <div className="rounded-control ring-2 ring-brand" />
    </div>
  );
}
