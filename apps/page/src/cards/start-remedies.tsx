// Offers what can help, beside another try, when the app's own server doesn't start.
import { useEffect, useState } from "preact/hooks";
import type { DesktopBridge } from "../host/bridge.ts";
import type { Store } from "../model/state.ts";
import type { Workbench } from "../model/workbench.ts";
import { reason } from "../server/values.ts";
import { afterReturn } from "./focus.ts";
import { PreviousVersion } from "./versions.tsx";

interface Props {
  desktop: DesktopBridge;
  store: Store;
  workbench: Workbench;
}

export function StartRemedies(props: Props) {
  return (
    <>
      <BeginAnew {...props} />
      <PreviousVersion desktop={props.desktop} />
    </>
  );
}

/** Shown only if a damaged file keeps the server or the engine from starting. */
function BeginAnew({ desktop, store, workbench }: Props) {
  // Nothing is offered until the desktop app names a damaged file. If asking fails, it stays that
  // way.
  const [isDamaged, setDamaged] = useState(false);
  useEffect(() => {
    const find = async () => setDamaged((await desktop.invokeDesktop("damagedFile")) !== null);
    find().catch(() => {});
  }, []);
  const begin = async () => {
    // Hides the button before the first wait, so that it can't be pressed twice. It stays hidden
    // after a failure too, as the app is asked only on mounting.
    setDamaged(false);
    try {
      const backup = await desktop.invokeDesktop("putDamagedFileAside");
      // The restart comes second, so that the server starts with the file already out of the way.
      await workbench.connection.restart();
      store.set({ notice: { tone: "info", text: `The damaged file now lies at ${backup}.` } });
    } catch (error) {
      // A failure of either step ends here; if the file can't be moved, there is no restart.
      store.set({ notice: { tone: "error", text: reason(error) } });
    }
  };
  if (!isDamaged) return null;
  return (
    <button type="button" onClick={afterReturn(begin)}>
      Put it aside and begin anew
    </button>
  );
}
