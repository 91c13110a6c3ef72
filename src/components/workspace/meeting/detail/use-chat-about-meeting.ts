import { useEffect, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { makeConnectionGuard, useLocalServerClient } from "#src/stores/connection/index.ts";
import type * as OpenChat from "#src/stores/meetings/chat/open-chat.ts";
import { tellUser } from "#src/utils/notices.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";

/** Asks an agent about the meeting, in a chat beside its page. However often it is pressed, the meeting is there once. */
export function useChatAboutMeeting(meeting: Meeting) {
  const { t } = useTranslation("meeting");
  const client = useLocalServerClient();
  const [isOpen, setOpen] = useState(false);
  const [isOpening, setOpening] = useState(false);
  const isThere = useIsThere();
  const taken = useRef<() => void>(undefined);
  useEffect(() => () => taken.current?.(), []);
  const open = async (wantsNew = false) => {
    if (!client || isOpening) return;
    const isOver = makeConnectionGuard(client.deviceSn);
    const isCurrent = () => isThere() && !isOver();
    setOpening(true);
    let chat: typeof OpenChat | undefined;
    try {
      chat = await import("#src/stores/meetings/chat/open-chat.ts");
      const { attachMeetingToChat, takeMeetingFromChat } = chat;
      const labels = {
        quote: t("quoteLabel"),
        bySpeaker: t("reportSections.speaker_summaries"),
        untitled: t("untitled"),
      };
      taken.current = () => takeMeetingFromChat(meeting.id);
      if (await attachMeetingToChat(meeting, labels, client, isCurrent, wantsNew)) setOpen(true);
    } catch (error) {
      if (!isCurrent()) return;
      console.warn("[meeting] a chat about a meeting couldn't be opened:", error);
      if (chat && error instanceof chat.MeetingQuoteUnavailableError) tellUser("info", t("chat.nothingYet"));
      else if (chat && error instanceof chat.MeetingAgentUnavailableError) tellUser("warning", t("chat.noAgent"));
      else tellUser("error", t("chat.failed"), { cause: error });
    } finally {
      if (isThere()) setOpening(false);
    }
  };
  return { isOpen, isOpening, ask: () => void open(), begin: () => void open(true), close: () => setOpen(false) };
}
