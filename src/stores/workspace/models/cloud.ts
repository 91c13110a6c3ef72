import type { StoreApi } from "zustand";
import {
  type CloudModel,
  CloudModelsAuthRejectedError,
  fetchCloudDefaultModelId,
  fetchCloudModels,
} from "#src/services/cloud-models/index.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import type { ChatModel } from "./chat-model.ts";
import type { CloudModelsData, ModelsData } from "./state.ts";

const toCloudChatModel = ({ id, displayName }: CloudModel): ChatModel => ({
  id,
  name: displayName,
  model: id,
  sourceType: "api-key",
  catalogSource: "cloud",
});

/** What only the cloud knows about its models. Older devices don't tell. */
export class CloudModels {
  readonly #store: StoreApi<CloudModelsData & ModelsData>;
  /** A new one means that answers under way belong to another account. */
  #generation = 0;
  readonly #catalogs = newestQuestion();
  #defaults: Promise<unknown> = Promise.resolve();

  constructor(store: StoreApi<CloudModelsData & ModelsData>) {
    this.#store = store;
  }

  /** Asks the cloud for what the device's answer leaves open. */
  completeAnswer(): void {
    const { availableModels, serverDefaultModelId } = this.#store.getState();
    if (availableModels.some(({ sourceType, catalogSource }) => sourceType === "api-key" && !catalogSource))
      void this.refreshCatalog();
    if (serverDefaultModelId === null && availableModels.some(({ catalogSource }) => catalogSource === "cloud"))
      void this.refreshDefault();
  }

  refreshDefault(): Promise<string | null> {
    const generation = this.#generation;
    const isOver = () => generation !== this.#generation;
    const refresh = this.#defaults.then(async () => {
      if (isOver()) return null;
      try {
        const cloudDefaultModelId = await fetchCloudDefaultModelId();
        if (isOver()) return null;
        this.#store.setState({ cloudDefaultModelId, cloudDefaultModelResolved: true });
      } catch (error) {
        if (isOver()) return null;
        console.warn("[workspace] fetch cloud default model failed, keeping resolved cache:", error);
      }
      return this.#store.getState().cloudDefaultModelId;
    });
    this.#defaults = refresh;
    return refresh;
  }

  refreshCatalog(): Promise<void> {
    return this.#catalogs.ask(async (isNewest) => {
      try {
        const models = (await fetchCloudModels()).map(toCloudChatModel);
        if (isNewest()) this.#take(models);
      } catch (error) {
        if (!isNewest()) return;
        if (error instanceof CloudModelsAuthRejectedError) {
          console.warn("[workspace] cloud models auth rejected — clearing cloud catalog:", error);
          this.#take([]);
        } else console.warn("[workspace] fetch cloud models failed, keeping cached catalog:", error);
      }
    });
  }

  #take(cloudCatalogModels: readonly ChatModel[]): void {
    const ids = new Set(cloudCatalogModels.map(({ id }) => id));
    this.#store.setState(({ availableModels }) => ({
      cloudCatalogModels,
      availableModels: availableModels.map((model) =>
        !model.catalogSource && ids.has(model.id) ? { ...model, catalogSource: "cloud" } : model,
      ),
    }));
  }

  /** Drops the answers that are under way. */
  forget(): void {
    this.#generation += 1;
    this.#catalogs.drop();
  }
}
