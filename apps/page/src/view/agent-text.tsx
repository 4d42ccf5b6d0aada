// Shows the agent's text. Until it has been read as Markdown, it stands there as it was written.
import { useContext, useLayoutEffect, useMemo, useRef } from "preact/hooks";
import { ConversationApps } from "../apps/app-view.tsx";
import { markPresentFiles } from "../files/present-files.ts";
import { LongText, sizeOf } from "./long-text.tsx";
import { renderMarkdown } from "./markdown.ts";
import { type Reading, readMarkdown, withoutLooseEnd } from "./reading.ts";
import { useSoon } from "./soon.ts";
import { type Block, divide, type Piece } from "./text-blocks.ts";
import { updateHtml } from "./update-html.ts";

interface Props {
  text: string;
  /** Id of the message's part that has the text, by which the reading place is found again. */
  part?: string;
  /** Whether the agent is still writing the text. */
  isGrowing?: boolean;
}

export function AgentText({ text: written, part, isGrowing }: Props) {
  const text = isGrowing ? withoutLooseEnd(written) : written;
  const { value: reading, ...events } = useSoon<Reading | undefined>(text, (before) =>
    readMarkdown(text, before),
  );
  const blocks = useMemo(() => reading && divide(reading), [reading]);
  if (!text.trim()) return null;
  return (
    <div class={blocks ? "text" : "text plain"} dir="auto" data-part={part} {...events}>
      {blocks ? (
        blocks.map((block, index) => <BlockView key={`${block.kind}${index}`} block={block} />)
      ) : (
        <LongText text={text} />
      )}
    </div>
  );
}

function BlockView({ block }: { block: Block }) {
  if (block.kind === "piece") return <PieceView piece={block.piece} />;
  if (block.kind === "code") {
    return (
      <pre class="long-code">
        <code>
          <LongText text={block.text} isCode />
        </code>
      </pre>
    );
  }
  const { widths, pieces } = block;
  const columns = widths.map((width) => `calc(${width}ch + var(--cell-gap))`);
  const sizes = Object.fromEntries(columns.map((width, index) => [`--column-${index}`, width]));
  return (
    <div class="long-table" style={{ ...sizes, "--table-width": `calc(${columns.join(" + ")})` }}>
      {pieces.map((piece, index) => (
        <PieceView key={index} piece={piece} columns={columns.length} />
      ))}
    </div>
  );
}

/** Shows one piece. `columns` is set only for a piece of a long table. */
function PieceView({
  piece: { source, links, tokens, goesOn, isWide },
  columns,
}: {
  piece: Piece;
  columns?: number;
}) {
  const { value: html, ...events } = useSoon(links + source, () => {
    const html = renderMarkdown(tokens);
    return html && columns ? withColumns(html, columns) : html;
  });
  const place = useRef<HTMLDivElement>(null);
  const here = useContext(ConversationApps)?.place;
  useLayoutEffect(() => {
    if (!place.current || html === undefined) return;
    updateHtml(place.current, html);
    if (here) markPresentFiles(place.current, here);
  }, [html]);
  const shared = {
    class: `piece${goesOn ? " goes-on" : ""}${isWide ? " wide" : ""}`,
    style: sizeOf(source),
    ...events,
  };
  // The key keeps the renderer from reusing an element whose content isn't its own.
  if (html === undefined) {
    return (
      <div key="source" {...shared}>
        <div class="plain">{source}</div>
      </div>
    );
  }
  return <div key="html" ref={place} {...shared} />;
}

/** Gives all pieces of a table the same columns. Removes the heading from those below the first, where it is empty. */
function withColumns(html: string, count: number): string {
  const columns = Array.from({ length: count }, (_, index) => `<col style="width: var(--column-${index})">`);
  const begin = `<table><colgroup>${columns.join("")}</colgroup>`;
  return html.replace(/^<table>(\s*<thead>\s*<tr>\s*<\/tr>\s*<\/thead>)?/, begin);
}
