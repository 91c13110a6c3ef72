import type { StoreApi } from "zustand";
import { InTurn } from "#shared/in-turn.ts";
import { tellUser } from "#src/utils/notices.ts";
import { makeConnectionGuard, useConnectionStore } from "../../connection/index.ts";
import { clearLastSelectedModel, writeLastSelectedModel } from "./last-selected.ts";
import { withLiked } from "./selection.ts";
import type { SessionModels } from "./session-models.ts";
import { hasScope, type ModelsData, withEntry, withoutPending } from "./state.ts";

const connectedSn = () => useConnectionStore.getState().result?.deviceSn ?? "";

/** What the user picks: for the conversation on screen, or for the agent's next one. */
export class ModelChoices {
  readonly #store: StoreApi<ModelsData>;
  readonly #sessions: SessionModels;
  readonly #firstSends = new InTurn();
  /** By agent, the newest choice that has come about. A slower earlier one doesn't take its place. */
  readonly #remembered = new Map<string, number>();
  #choices = 0;

  constructor(store: StoreApi<ModelsData>, sessions: SessionModels) {
    this.#store = store;
    this.#sessions = sessions;
  }

  async choose(modelId: string, agentId: string | null): Promise<void> {
    if (agentId === null) return this.#store.setState({ selectedModelId: modelId });
    const choice = ++this.#choices;
    const deviceSn = connectedSn();
    // Nobody has to show models before one can be chosen.
    this.#store.setState(({ modelSelectionAgentId }) => ({ modelSelectionAgentId: modelSelectionAgentId ?? agentId }));
    const state = this.#store.getState();
    const isShown = state.modelSelectionAgentId === agentId;
    const isDefault = isShown && modelId === state.serverDefaultModelId;
    const sessionId = isShown ? state.modelSelectionSessionId : null;
    if (sessionId === null)
      this.#prepare(agentId, isDefault ? null : modelId, isShown ? modelId : state.selectedModelId);
    else if (!(await this.#sessions.change(agentId, sessionId, isDefault ? null : modelId))) {
      const { modelsError } = this.#store.getState();
      // Else the name would jump back without a word.
      if (modelsError) tellUser("error", modelsError, { id: "switchSessionModelFailed" });
      return;
    }

    if (choice < (this.#remembered.get(agentId) ?? 0)) return;
    this.#remembered.set(agentId, choice);
    writeLastSelectedModel(deviceSn, agentId, modelId);
    this.#rememberForPage(agentId, modelId);
    // The next new conversation goes on with it. One that is on screen by now keeps what it shows.
    if (sessionId !== null && !hasScope(this.#store.getState(), { agentId, sessionId: null }))
      this.#store.setState((now) => withoutPending(now, agentId));
  }

  /** The agent's next conversation begins with its default again. */
  clearPreselection(agentId: string): void {
    this.#remembered.set(agentId, ++this.#choices);
    clearLastSelectedModel(connectedSn(), agentId);
    this.#rememberForPage(agentId, null);
    const { modelSelectionAgentId, serverDefaultModelId } = this.#store.getState();
    this.#prepare(agentId, null, modelSelectionAgentId === agentId ? serverDefaultModelId : null);
  }

  /**
   * Gives a conversation that was just created the model that the user has chosen for it. False stops its first send.
   * `known` is waited for: until then nobody can tell whether the agent still has the model that was chosen last.
   */
  pin(agentId: string, sessionId: string, known?: Promise<unknown>): Promise<boolean> {
    const isOver = makeConnectionGuard(connectedSn());
    const chosen = () => this.#store.getState().pendingNewSessionModelByAgent[agentId];
    // What the user chooses from now on is for the conversation after this one.
    const choice = known ? known.then(chosen) : chosen();
    return this.#firstSends.run(agentId, async () => {
      const pending = await choice;
      if (isOver()) return false;
      if (pending === undefined)
        this.#store.setState(({ defaultModelConvs: all }) => ({ defaultModelConvs: withEntry(all, sessionId, true) }));
      if (pending === undefined || this.#sessions.areUnsupported) return true;
      if (!(await this.#sessions.change(agentId, sessionId, pending))) {
        // Such a device has one model for all, and the conversation goes ahead with that.
        if (this.#sessions.areUnsupported) this.#store.setState({ modelsError: null });
        return this.#sessions.areUnsupported;
      }
      this.#store.setState((now) => {
        if (now.pendingNewSessionModelByAgent[agentId] !== pending) return {};
        const next = withoutPending(now, agentId);
        // The page may still show the new chat, and its first message may come back.
        return hasScope(now, { agentId, sessionId: null }) ? withLiked({ ...now, ...next }, agentId) : next;
      });
      return true;
    });
  }

  forget(): void {
    this.#remembered.clear();
  }

  #prepare(agentId: string, pending: string | null, selectedModelId: string | null): void {
    this.#store.setState(({ pendingNewSessionModelByAgent: all }) => ({
      selectedModelId,
      pendingNewSessionModelByAgent: withEntry(all, agentId, pending),
    }));
  }

  #rememberForPage(agentId: string, modelId: string | null): void {
    this.#store.setState(({ rememberedModelByAgent: all }) => ({
      rememberedModelByAgent: withEntry(all, agentId, modelId),
    }));
  }
}
