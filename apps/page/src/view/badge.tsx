// Shows whether the agent works in something, or waits for the person.

export function Badge({ kind }: { kind: "waiting" | "working" | undefined }) {
  if (kind === "waiting") return <span class="waiting-badge">Needs you</span>;
  if (kind === "working") return <span class="working-dot" role="img" aria-label="Working" />;
  return null;
}
