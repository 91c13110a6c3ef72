import { Plus } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, type Ref, useId, useImperativeHandle, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { laterModule } from "#src/hooks/later-module.ts";
import { useTranslation } from "#src/i18n/index.ts";
import type { ChatEntryId } from "#src/utils/chat/chat-entry-registry.ts";
import type { ChosenMode } from "#src/stores/chat/kept/sent-modes.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { type ChatComposerState, intentOf, steerEntryAllowed } from "#src/utils/chat/turn-intent.ts";
import { useShortcutStore } from "#src/stores/shortcuts/index.ts";
import { useRest } from "../../use-rest.ts";
import { CapabilityButton } from "./capabilities/capability-button.tsx";
import { SkillChips } from "./capabilities/skill-chips.tsx";
import { getComposerText, setComposerText, useComposerText } from "./composer-text.ts";
import { DeviceFilesButton } from "./device-files/device-files-button.tsx";
import { Editor } from "./editor.tsx";
import { openChatFilePicker } from "./file-picker.ts";
import { composerKeyAction } from "./key-map.ts";
import { useInlineFiles } from "./inline-editor/use-inline-files.ts";
import { placeOfChat } from "./leaving.ts";
import { ModeChip } from "./mode-chip.tsx";
import { selectCanSteer, useChosenMode, useComposerState, useIsReadOnly, useSendState } from "./modes.ts";
import { ComposerModel } from "./pickers/composer-model.tsx";
import { SendButtons } from "./send-buttons.tsx";
import { typedMode } from "./slash-commands.ts";
import { SlashSuggestions, tieToSuggestions } from "./slash-suggestions.tsx";
import { ToolButton } from "./tool-button.tsx";
import { retryUpload } from "./uploads/uploads.ts";
import { tellStayingFiles, useComposerFiles } from "./uploads/use-composer-files.ts";
import { useComposerFocusRequest, useDraftKey } from "./use-draft-key.ts";
import { VoiceButton } from "./voice/voice-button.tsx";
import { isReply, type SendFromComposer, useSending } from "./use-sending.ts";
import { useSlashCommands } from "./use-slash-commands.ts";

const useInlineEditor = laterModule(() => import("./inline-editor/inline-context-editor.tsx"));

export type ChatInputHandle = {
  /** Sends a text as if it had been written here. What is written stays. */
  submitPrompt: (prompt: string) => Promise<void>;
  getText: () => string;
  /** False when the composer takes no text now. */
  setText: (text: string) => boolean;
  focus: () => void;
  /** Without one the mode stays as it is. */
  chooseMode: (mode: ChosenMode | undefined) => void;
  /** Opens the choice of what answers. */
  chooseModel: () => void;
};

type ChatInputProps = {
  currentAgent: { id: string; name: string };
  /** Names the draft: a conversation, or the agent's next one. Absent while that is being found out. */
  draftKey: string | undefined;
  conversationId: string | null;
  /** The place in the client that this is. */
  entryId?: ChatEntryId | undefined;
  /** The composer of a chat that doesn't exist yet. */
  landing?: boolean;
  /** Where nothing can be sent, the user's wish to do so leads on. */
  onSubmitInstead?: (() => void) | undefined;
  onSend: SendFromComposer;
  /** A message has been made of the text, in that conversation. */
  onSent: (conversationId: string | undefined) => void;
  ref?: Ref<ChatInputHandle>;
};

const placeholderOf = ({ mode }: ChatComposerState, isReadOnly: boolean) => {
  if (isReadOnly) return "composer.readOnly";
  return mode === "send" ? "composer.write" : mode === "queue" ? "composer.writeNext" : "composer.answer";
};

/** Where the user writes. Its text is a draft that outlives everything but being sent. */
export function ChatInput(props: ChatInputProps) {
  const { currentAgent, conversationId, landing = false, entryId = "main", onSend, onSent, ref } = props;
  const { t } = useTranslation("chat");
  const editor = useRef<Pick<HTMLElement, "focus">>(null);
  const modelButton = useRef<HTMLButtonElement>(null);
  const focusEditor = () => editor.current?.focus();
  const { draftKey, composerId, carryOnIn } = useDraftKey(props.draftKey);
  const text = useComposerText(draftKey);
  const isReadOnly = useIsReadOnly();
  const state = useComposerState(conversationId);
  const sendState = useSendState(state, text.trim() !== "");
  const runningTurnId = useChatStore(({ turnIdBySession }) => turnIdBySession.get(conversationId ?? ""));
  const canChooseMode = !isReadOnly && state.mode !== "answer";
  const { mode, chosen, selectComposerMode } = useChosenMode(draftKey, canChooseMode);
  useComposerFocusRequest(draftKey, editor);

  const blankChat = useChatStore(({ blankChats }) => blankChats);
  const send = useSending({
    draftKey,
    place: placeOfChat(currentAgent.id, conversationId, blankChat),
    state: sendState,
    mode: chosen,
    onSend,
    onArrived: (sentTo, options, isOurs) => {
      if (isReply(options.intent)) tellStayingFiles();
      // Who has gone elsewhere meanwhile stays there, with what they have written since.
      if (sentTo && useChatStore.getState().activeConversationId !== sentTo) return;
      if (sentTo && sentTo !== draftKey) carryOnIn(sentTo, isOurs);
      onSent(sentTo);
    },
  });
  const box = useRef<HTMLDivElement>(null);
  const files = useComposerFiles({
    composer: box,
    draftKey,
    agentId: currentAgent.id,
    canTake: !isReadOnly,
    // The agent may have asked something since. What was written before is no answer to it.
    onReady: () => void send(text, { intent: { kind: "queue" } }),
  });
  const rest = useRest(files.attachments.length > 0);
  const inline = useInlineFiles(files.attachments, draftKey);
  const [isComposing, setComposing] = useState(false);
  // A word that is being put together would be torn apart.
  const inlineEditor = useInlineEditor(inline.isInline && !isComposing);
  const listId = useId();
  const commands = useSlashCommands({
    text: isReadOnly ? "" : text,
    draftKey,
    agentId: currentAgent.id,
    conversationId,
    mode,
    canChooseMode,
    selectComposerMode,
    clearText: () => setComposerText(draftKey, ""),
    focusEditor,
  });

  const handleInput = (value: string) => {
    const typed = typedMode(value);
    const isMode = typed !== undefined && selectComposerMode(typed.mode);
    setComposerText(draftKey, isMode ? typed.text : value, true);
    commands.restart();
    files.stopWaiting();
  };
  const steer = () => {
    if (props.onSubmitInstead) return props.onSubmitInstead();
    const canSteer = selectCanSteer(conversationId)(useChatStore.getState());
    if (!steerEntryAllowed({ awaiting: state.mode === "answer" })) notify.info(t("turnIntent.awaitingInteraction"));
    else if (canSteer && state.mode === "queue" && state.turnId)
      void send(text, { intent: { kind: "steer", turnId: state.turnId } });
  };
  const submit = () => {
    const meant = commands.suggestions[commands.marked];
    if (meant) meant.run();
    else if (props.onSubmitInstead) props.onSubmitInstead();
    else if (isReadOnly) return;
    else if (text.trim() !== "") {
      const isAnswer = isReply(intentOf(sendState));
      // It takes no files along. If its words come back, they don't leave by themselves once the files are there.
      if (isAnswer) files.stopWaiting();
      if (isAnswer || files.areReady()) void send(text);
    } else if (files.attachments.length > 0) notify.info(t("composer.needsText"), { id: "chat-needs-text" });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const action = composerKeyAction(event.nativeEvent, {
      isTurnRunning: state.mode !== "send",
      hasSuggestions: commands.suggestions.length > 0,
      sendBinding: useShortcutStore.getState().getBinding("send-message"),
    });
    if (!action) return;
    event.preventDefault();
    if (action === "steer") steer();
    else if (action === "send") submit();
    else if (action === "dismissSuggestions") commands.dismiss();
    else commands.focus(action === "firstSuggestion" ? 0 : commands.suggestions.length - 1);
  };

  useImperativeHandle(ref, () => ({
    submitPrompt: (prompt) =>
      isReadOnly || !files.areReady({ wait: false }) ? Promise.resolve() : send(prompt, { isWritten: false }),
    getText: () => getComposerText(draftKey),
    setText: (words) => {
      if (!isReadOnly) setComposerText(draftKey, words);
      return !isReadOnly;
    },
    focus: focusEditor,
    chooseMode: (next) => {
      if (next) selectComposerMode(next);
    },
    chooseModel: () => modelButton.current?.click(),
  }));

  const editing = {
    ref: (element: Pick<HTMLElement, "focus"> | null) => {
      editor.current = element;
    },
    text,
    placeholder: t(placeholderOf(state, isReadOnly), { agent: currentAgent.name }),
    readOnly: isReadOnly,
    roomy: landing,
    ties: commands.suggestions.length > 0 ? tieToSuggestions(listId, commands.marked) : undefined,
    onText: handleInput,
    onKeyDown,
    onPaste: files.onPaste,
  };
  return (
    // A press beside the text means the text; the keyboard gets there by itself.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events jsx-a11y/no-static-element-interactions
    <div
      className={cn(
        "cursor-text rounded-composer bg-elevated px-2 pt-3 pb-2 shadow-composer",
        files.isOver && "outline-2 outline-accent",
      )}
      ref={box}
      onClick={({ target, currentTarget }: MouseEvent) => target === currentTarget && focusEditor()}
    >
      {commands.suggestions.length > 0 && (
        <SlashSuggestions
          id={listId}
          suggestions={commands.suggestions}
          landing={landing}
          marked={commands.marked}
          focused={commands.focused}
          onFocus={commands.focus}
          onPoint={commands.point}
          onDismiss={commands.dismiss}
        />
      )}
      {rest && (
        <rest.PendingAttachments
          attachments={files.attachments}
          onRemove={files.remove}
          onRetry={(attachment) => void retryUpload(currentAgent.id, attachment)}
        />
      )}
      <SkillChips draftKey={draftKey} />
      {inlineEditor ? (
        <inlineEditor.InlineContextEditor
          {...editing}
          key={draftKey}
          files={inline.files}
          startsAt={inline.leftAt}
          takeCaret={inline.takeCaret}
          places={inline.places}
          disabled={isReadOnly}
          onTextChange={(value) => {
            handleInput(value);
            return true;
          }}
          onRemove={inline.remove}
          onCopy={inline.copy}
          onRestore={inline.restore}
        />
      ) : (
        <Editor
          {...editing}
          composerId={composerId}
          onPaste={(event) => {
            files.onPaste(event);
            inline.paste(event);
          }}
          onLeave={inline.leaveAt}
          onComposing={setComposing}
          waiting={inline.waiting}
        />
      )}
      <div className="mt-2 -ml-0.75 flex h-8 items-center gap-0.5">
        <ToolButton
          label={t("composer.attach")}
          disabled={isReadOnly}
          onClick={() =>
            openChatFilePicker((chosen) => {
              files.add(chosen);
              focusEditor();
            })
          }
        >
          <Plus />
        </ToolButton>
        {!isReadOnly && <DeviceFilesButton entryId={entryId} focusEditor={focusEditor} />}
        {!isReadOnly && (
          <CapabilityButton
            draftKey={draftKey}
            agentId={currentAgent.id}
            conversationId={conversationId}
            landing={landing}
            focusEditor={focusEditor}
          />
        )}
        {mode && <ModeChip mode={mode} onRemove={() => selectComposerMode(mode, false)} />}
        <span className="flex-1" />
        {!isReadOnly && (
          <ComposerModel
            button={modelButton}
            focusEditor={focusEditor}
            agentId={currentAgent.id}
            conversationId={conversationId}
            landing={landing}
          />
        )}
        {!isReadOnly && <VoiceButton key={composerId} draftKey={draftKey} focusEditor={focusEditor} />}
        <SendButtons
          conversationId={conversationId}
          turnId={runningTurnId}
          canSend={text.trim() !== "" && !isReadOnly}
          willWait={sendState.mode === "queue"}
          isAwaitingFiles={files.isAwaited}
          onSend={() => {
            // The pressed button may go, and the next words belong here.
            focusEditor();
            submit();
          }}
        />
      </div>
    </div>
  );
}
