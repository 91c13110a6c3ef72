/** Three dots that come one after the other. The text before them has lost its own; readers of screens get the whole. */
export const AnimatedEllipsis = () => (
  <span aria-hidden className="inline-flex">
    {[0, 1, 2].map((dot) => (
      <span key={dot} className="motion-dot" style={{ animationDelay: `${dot * 200}ms` }}>
        .
      </span>
    ))}
  </span>
);
