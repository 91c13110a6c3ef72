import type { ReactNode } from "react";
import { Mark } from "#src/components/ui/mark.tsx";
import { DesktopWindowControls } from "#src/components/ui/window/desktop-window-controls.tsx";
import { AgreementViewer } from "#src/components/profile/account/agreements/agreement-viewer.tsx";
import { AuthChallengeDialog } from "../challenge/auth-challenge-dialog.tsx";
import { DesktopWelcomeAnimation } from "./welcome-animation.tsx";

type GateProps = {
  /** The house answers while something is asked of it. */
  busy?: boolean;
  /** Stands at the upper right of the paper. */
  corner?: ReactNode;
  /** Stands at the lower edge of the paper. */
  footer?: ReactNode;
  children: ReactNode;
};

/** The house at dusk, and beside it one sheet of paper for whoever wants to come in. */
export const Gate = ({ busy = false, corner, footer, children }: GateProps) => (
  <div className="relative grid h-full min-h-0 grid-cols-1 bg-linear-to-b from-dusk-sky to-dusk-ground lg:grid-cols-[minmax(0,1fr)_clamp(440px,40.6vw,560px)]">
    <DesktopWelcomeAnimation busy={busy} />
    <main className="m-2 flex min-h-0 flex-col overflow-y-auto rounded-card bg-surface px-[clamp(24px,5.6vw,88px)] text-primary motion-safe:motion-pop motion-safe:[--from:24px_0] motion-safe:[animation-duration:480ms] lg:ml-0">
      <header className="-mr-[calc(clamp(24px,5.6vw,88px)-20px)] flex h-14 shrink-0 items-center justify-end gap-2">
        <Mark className="mr-auto lg:hidden" />
        {corner}
        <DesktopWindowControls appearance="onboarding" />
      </header>
      {/* Steps of different heights begin at the same line, with and without a footer. */}
      <div className="my-auto w-full max-w-105 basis-126 self-center py-6">{children}</div>
      <footer className="min-h-13 w-full max-w-105 shrink-0 self-center pb-8">{footer}</footer>
    </main>
    <AgreementViewer />
    <AuthChallengeDialog />
  </div>
);
