// Lists plugins of this workspace that the organisation has changed or withdrawn since they were installed.
import type { SettingsClient } from "../../server/settings-client.ts";
import { list, record, text } from "../../server/values.ts";
import type { EntryProps } from "../entry.ts";
import { Confirm, Group, Item, Items, Problem } from "../parts.tsx";
import { useAnswer, useTask, useWatch } from "../tasks.ts";
import { recallOffers, recallOrganisation } from "./hand-over.ts";
import { PluginOffer } from "./plugin-offer.tsx";

interface PluginChange {
  id: string;
  name: string;
  /**
   * True only if the organisation removed the plugin itself. A part removed from inside it still
   * counts as a newer version.
   */
  isWithdrawn: boolean;
}

/**
 * Reads the changes. The server's list also holds old ones, even when the workspace is up to date again. So a change
 * counts only if the plugin is still installed as it was before the change, and offered as it was after it.
 */
export async function readPluginChanges(
  server: SettingsClient,
  base: string,
  organisationId: string,
): Promise<PluginChange[]> {
  // Both answers are needed to judge a change, so if either request fails, the whole reading fails
  // instead of giving a half-checked list.
  const [sync, installed] = await Promise.all([
    server.read(`${base}/desktop-cloud-sync`),
    server.read(`${base}/cloud-plugins`),
  ]);
  const plugins = new Map(
    Object.entries(record(record(installed).plugins)).map(([id, one]) => [id, record(one)]),
  );
  // The sync answer may hold several entries for one organisation. Sorting by fetchedAt in
  // descending order puts the newest first, and only that one is used. If there is none, latest is
  // undefined, which is why it is read with `?.` below.
  const [latest] = Object.values(record(record(sync).entries))
    .map(record)
    .filter((entry) => entry.organizationId === organisationId)
    .sort((one, other) => Number(other.fetchedAt) - Number(one.fetchedAt));
  const pending = list(latest?.pendingChanges).map(record);
  // The snapshot must come from the same entry as the pending changes, since isNews compares the
  // two with each other.
  const offered = offeredStamps(latest?.snapshot);
  return [...plugins].flatMap(([id, { name, marketplaceId, updatedAt, files }]) => {
    // A plugin without a marketplace came from a public repository, so no organisation can withdraw it.
    if (!text(marketplaceId)) return [];
    // The stamps as installed here: the plugin's own under its id, and that of each file under its
    // configObjectId. With both in one map, isNews can judge a change to the plugin and a change
    // to one of its parts in the same way.
    const stamps = new Map([
      [id, text(updatedAt)],
      ...list(files)
        .map(record)
        .map((file) => [text(file.configObjectId), text(file.updatedAt)] as const),
    ]);
    // For example, a change from stamp A to stamp B counts while A is installed and B is offered.
    // Once the update is installed, the stamp here is B, no longer equals the previous one, and
    // the change drops out. If C is offered by now, the change to B is outdated too. An item that
    // is no longer offered has no stamp in the snapshot, so the fallback lets a removal match as
    // well.
    const isNews = (change: Record<string, unknown>) =>
      stamps.get(text(change.id)) === text(change.previousLastUpdatedAt) &&
      (offered.get(text(change.id)) ?? "") === text(change.nextLastUpdatedAt);
    const own = pending.filter(
      (change) => change.id === id && change.resourceKind === "plugin" && isNews(change),
    );
    // Changes to parts name their plugin in pluginId, while a change to the plugin itself carries
    // the plugin's id as its own.
    const inside = pending.filter((change) => change.pluginId === id && isNews(change));
    if (own.length + inside.length === 0) return [];
    return [{ id, name: text(name), isWithdrawn: own.some(({ kind }) => kind === "removed") }];
  });
}

/**
 * Flattens marketplaces, their plugins and the items of these into one map from id to offered
 * stamp. If an id occurs more than once, the last one wins.
 */
function offeredStamps(snapshot: unknown): Map<string, string> {
  const marketplaces = Object.values(record(record(record(snapshot).resources).marketplaces)).map(record);
  const plugins = marketplaces.flatMap((one) => list(one.plugins)).map(record);
  const items = plugins.flatMap((one) => list(one.configItems)).map(record);
  return new Map([
    ...plugins.map((one) => [text(one.pluginId), text(one.lastUpdatedAt)] as const),
    ...items.map((one) => [text(one.configItemId), text(one.lastUpdatedAt)] as const),
  ]);
}

export function PluginChanges({
  needs,
  base,
  done,
}: Pick<EntryProps, "needs" | "base"> & { done: () => Promise<void> }) {
  const { server, memory } = needs;
  const organisation = recallOrganisation(memory);
  const changes = useAnswer(async () =>
    organisation ? readPluginChanges(server, base, organisation.id) : [],
  );
  useWatch(changes.reload, false);
  const task = useTask();
  // The reloads wait for the request, so that they read the state after it. If the request fails,
  // neither runs and the list stays as it was.
  const act = (request: () => Promise<unknown>) =>
    void task.run(async () => {
      await request();
      await Promise.all([changes.reload(), done()]);
    });
  const offers = recallOffers(memory);
  const remove = (id: string) =>
    act(() => server.change("DELETE", `${base}/cloud-plugins/${encodeURIComponent(id)}`));
  if (!changes.value?.length) return null;
  return (
    <Group title="Changed by your organisation">
      <Items empty="">
        {changes.value.map(({ id, name, isWithdrawn }) => {
          // A withdrawn plugin gets no offer, even if the remembered offers still list it, so its
          // row can only remove it. A changed plugin without a remembered offer falls through to a
          // plain row with no button.
          const offer = isWithdrawn ? undefined : offers.find((one) => one.id === id);
          if (offer) {
            const way = { server, base, task, done: () => Promise.all([changes.reload(), done()]) };
            return (
              <PluginOffer
                key={id}
                offer={offer}
                detail="There is a newer version."
                action="Update"
                {...way}
              />
            );
          }
          const detail = isWithdrawn ? "Your organisation no longer offers it." : "There is a newer version.";
          return (
            <Item key={id} name={name} detail={detail}>
              {isWithdrawn && (
                <Confirm
                  label="Remove"
                  sure="Remove with all it brought"
                  isDisabled={task.isBusy}
                  act={() => remove(id)}
                />
              )}
            </Item>
          );
        })}
      </Items>
      <Problem of={task} server={server} />
    </Group>
  );
}
