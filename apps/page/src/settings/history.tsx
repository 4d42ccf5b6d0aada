// Lists what programs and people have changed in the workspace's settings.
import { nameChange } from "../cards/change-words.ts";
import { list, number, record, text } from "../server/values.ts";
import type { Entry, EntryProps } from "./entry.ts";
import { Group, Item, Items, Read } from "./parts.tsx";
import { useAnswer, useWatch } from "./tasks.ts";

/**
 * Sent to the server as the limit of the query. Nothing here sorts or cuts the list, so the order
 * on the page is that of the answer.
 */
const SHOWN = 100;
/**
 * Built once for the module and used for each row. The undefined locale means the default one of
 * the browser.
 */
const time = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short" });

function History({ needs: { server }, base, workspace }: EntryProps) {
  const history = useAnswer(async () =>
    list(record(await server.read(`${base}/audit?limit=${SHOWN}`)).items),
  );
  useWatch(history.reload, false);
  return (
    <Group hint="What people and other programs have changed in this workspace's settings and files through the app, the latest first. What the agent has changed stands in its conversations.">
      <Read answer={history} server={server}>
        {(items) => (
          <Items empty="Nothing yet.">
            {items.map(record).map(({ id, summary, target, timestamp }) => (
              <Item
                key={text(id)}
                name={nameChange(text(summary))}
                detail={placeIn(workspace.path, text(target))}
                state={time.format(number(timestamp))}
              />
            ))}
          </Items>
        )}
      </Read>
    </Group>
  );
}

/** Returns the path below the workspace's folder, where the person finds the file. */
function placeIn(folder: string, path: string): string {
  const rest = path.slice(folder.length);
  // With the folder "/home/a/shop", the path "/home/a/shop/docs/x.md" gives "docs/x.md".
  // "/home/a/shop-old/x.md" stays whole, since "-old/x.md" doesn't begin with a separator. An
  // empty folder is a prefix of every path, so without the first check "/etc/x" would lose its
  // slash.
  return folder && path.startsWith(folder) && /^[\\/]/.test(rest) ? rest.slice(1) : path;
}

export const historyEntry: Entry = { id: "history", title: "What happened", View: History };
