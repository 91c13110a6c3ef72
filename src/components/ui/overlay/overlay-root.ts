/** The container beside the application root in which every overlay is drawn. */
export function getOverlayRoot(): HTMLElement {
  const standing = document.getElementById("overlay-root");
  if (standing) return standing;
  const root = document.createElement("div");
  root.id = "overlay-root";
  document.body.append(root);
  return root;
}
