import type { ReactNode } from "react";

type SignInRowProps = {
  icon: ReactNode;
  title: string;
  badge?: ReactNode;
  lines: readonly (string | undefined | false)[];
  problem?: string | undefined;
  control?: ReactNode;
};

/** One sign-in: who, when and from where. */
export const SignInRow = ({ icon, title, badge, lines, problem, control }: SignInRowProps) => (
  <li className="flex min-h-[54px] items-center gap-3 border-b border-line py-2.5 last:border-b-0">
    <span aria-hidden className="shrink-0 text-rest">
      {icon}
    </span>
    <div className="min-w-0 flex-1">
      <div className="flex items-center gap-2">
        <span dir="auto" className="truncate text-small" title={title}>
          {title}
        </span>
        {badge}
      </div>
      {lines.map(
        (line) =>
          line && (
            <div key={line} className="truncate text-footnote text-tertiary" title={line}>
              {line}
            </div>
          ),
      )}
      {problem && <div className="text-footnote wrap-anywhere text-error">{problem}</div>}
    </div>
    {control}
  </li>
);
