import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import type { ChatViewScope } from "#src/stores/chat/view-state/scope.ts";
import { SECTIONS, type Section, type StateCase, stateCases } from "./cases.tsx";

const sections = Object.keys(SECTIONS) as Section[];
const casesOf = (wanted: Section) => stateCases.filter(({ section }) => section === wanted);
const scopeOf = (revision: number): ChatViewScope => {
  return { accountId: "gallery", deviceSn: "gallery", sessionId: String(revision) };
};

/** Each part of a conversation in each of its states. */
export function ChatGalleryStates() {
  const [wanted, setWanted] = useState<Section | "all">("all");
  const [revision, setRevision] = useState(Date.now);
  const [scope, setScope] = useState(() => scopeOf(revision));
  const reset = () => {
    setRevision(revision + 1);
    setScope(scopeOf(revision + 1));
  };
  const choices = [["all", "All", stateCases.length] as const].concat(
    sections.map((section) => [section, SECTIONS[section], casesOf(section).length] as never),
  );
  return (
    <>
      <div className="flex flex-wrap items-center gap-1.5 pb-5" role="group" aria-label="States">
        {choices.map(([section, name, count]) => (
          <Button
            key={section}
            size="sm"
            variant={section === wanted ? "secondary" : "ghost"}
            aria-pressed={section === wanted}
            onClick={() => setWanted(section)}
          >
            {name} {count}
          </Button>
        ))}
        <Button size="sm" variant="outline" className="ml-auto" onClick={reset}>
          Reset
        </Button>
      </div>
      {sections
        .filter((section) => wanted === "all" || wanted === section)
        .map((section) => (
          <section key={`${section} ${revision}`} aria-labelledby={`gallery-states-${section}`} className="pb-10">
            <h2 id={`gallery-states-${section}`} className="pb-3 text-title font-semibold">
              {SECTIONS[section]}
            </h2>
            <div className="grid grid-cols-[repeat(auto-fill,minmax(min(100%,380px),1fr))] gap-4">
              {casesOf(section).map((state) => (
                <StateCard key={state.id} state={state} scope={scope} />
              ))}
            </div>
          </section>
        ))}
    </>
  );
}

function StateCard({ state, scope }: { state: StateCase; scope: ChatViewScope }) {
  const { id, title, component, readOnly = false } = state;
  return (
    <article data-gallery-state={id} data-specimen={id} className="min-w-0 rounded-card border border-line">
      <header className="border-b border-line px-4 py-2.5">
        <h3 className="text-small font-medium">{title}</h3>
        <p className="truncate font-mono text-caption text-tertiary">
          {component}
          {readOnly && " · only to look at"}
        </p>
      </header>
      <div className="p-4" inert={readOnly}>
        {state.draw(scope)}
      </div>
    </article>
  );
}
