import { Check, TriangleAlert } from "lucide-react";
import { AccountAvatar } from "#src/components/ui/account-avatar.tsx";
import { AgentAvatar, DeviceOnlineContext } from "#src/components/ui/agent-avatar.tsx";
import { AnimatedEllipsis } from "#src/components/ui/animated-ellipsis.tsx";
import { Badge } from "#src/components/ui/badge.tsx";
import { Mark } from "#src/components/ui/mark.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { Tag } from "#src/components/ui/tag.tsx";
import type { SampleTexts } from "./sample-texts.ts";
import { Line, Section } from "./section.tsx";

export const Signs = ({ words }: { words: SampleTexts }) => (
  <Section name="Signs">
    <Line>
      <Badge>{words.fresh}</Badge>
      <Badge variant="secondary">Beta</Badge>
      <Badge variant="outline">3</Badge>
      <Badge variant="destructive">12</Badge>
      <Tag color="success" icon={<Check />}>
        {words.paid}
      </Tag>
      <Tag color="warning" icon={<TriangleAlert />}>
        {words.dueSoon}
      </Tag>
      <Tag color="error">{words.overdue}</Tag>
      <Tag color="info">{words.draft}</Tag>
      <Tag closable onClick={() => {}}>
        {words.photos}
      </Tag>
      <Tag variant="outline" size="md" closable>
        {words.videos}
      </Tag>
    </Line>
    <Line className="gap-5">
      <DeviceOnlineContext value>
        <AgentAvatar agent={{ name: "Tolv" }} showStatus />
        <AgentAvatar agent={{ name: "Tolv" }} showStatus working />
      </DeviceOnlineContext>
      <AgentAvatar agent={{ name: "Tolv" }} showStatus />
      {(["xs", "sm", "lg"] as const).map((size) => (
        <AgentAvatar key={size} agent={{ name: "Tolv" }} size={size} />
      ))}
      <AccountAvatar initial="M" className="size-9 text-small" />
      <AccountAvatar initial="J" />
      <Mark />
      <Mark state="working" />
      <Mark state="away" />
      <Mark state="working" size={30} />
    </Line>
    <Line className="gap-5">
      <Progress value={0.62} ariaLabel={words.uploading} />
      <Progress value={0} ariaLabel={words.uploading} />
      <Progress value={1} ariaLabel={words.uploading} />
      <span className="text-secondary">
        {words.uploading}
        <AnimatedEllipsis />
      </span>
    </Line>
  </Section>
);
