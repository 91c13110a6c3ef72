export { AgentTemplateRecommendationCard, ArtifactRecommendationCard } from "./recommendation-cards.tsx";
export { ContentMediaCard } from "./content-media-card.tsx";
export { ContentSummaryCard } from "./content-summary-card.tsx";
export { InteractiveNoticeCard } from "./notice-card.tsx";
export { MemoryCitationsRow, MemorySavedRow } from "./memory-rows.tsx";
