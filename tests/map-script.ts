import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/**
 * Stands for the map service: a script that writes as text what it should draw. A press on the map chooses a place a
 * tenth of a degree from its centre.
 */
function ymaps3(): void {
  class YMap {
    constructor(
      private readonly root: HTMLElement,
      { location }: { location: { center: number[]; zoom: number } },
    ) {
      root.append(Object.assign(document.createElement("b"), { className: "center" }));
      this.setLocation(location);
    }
    setLocation({ center, zoom }: { center: number[]; zoom: number }): void {
      (this.root.querySelector(".center") as HTMLElement).textContent = `${center.join(" ")} × ${zoom}`;
    }
    /**
     * A child without `open`, as both layers are, is accepted and draws nothing.
     */
    addChild(child: { open?: (root: HTMLElement) => void }): YMap {
      child.open?.(this.root);
      return this;
    }
    removeChild(child: { close?: () => void }): YMap {
      child.close?.();
      return this;
    }
    destroy(): void {
      this.root.replaceChildren();
    }
  }
  class YMapListener {
    constructor(private readonly props: { onClick: (object: unknown, event: { coordinates: number[] }) => void }) {}
    open(root: HTMLElement): void {
      root.addEventListener("click", () => {
        // Reads the centre back from the text: "49.1 55.8 × 12" gives 49.1 and 55.8, and the parts
        // after them are ignored.
        const [lng = 0, lat = 0] = root.querySelector(".center")?.textContent?.split(" ").map(Number) ?? [];
        this.props.onClick(undefined, { coordinates: [lng + 0.1, lat + 0.1] });
      });
    }
  }
  class YMapMarker {
    constructor(
      private readonly props: { coordinates: number[] },
      private readonly element: HTMLElement,
    ) {}
    open(root: HTMLElement): void {
      this.element.title = this.props.coordinates.map((part) => part.toFixed(2)).join(" ");
      root.append(this.element);
    }
    close(): void {
      this.element.remove();
    }
  }
  class Layer {}
  const ready = Promise.resolve();
  const layers = { YMapDefaultSchemeLayer: Layer, YMapDefaultFeaturesLayer: Layer };
  Object.assign(window, { ymaps3: { ready, YMap, YMapListener, YMapMarker, ...layers } });
}

/** Serves the script for a key. `asked` contains the addresses that browsers have requested. */
export async function openMapScript(key: string) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(request.url ?? "");
    const isKnown = new URL(request.url ?? "", "http://maps").searchParams.get("apikey") === key;
    response.writeHead(isKnown ? 200 : 403, { "content-type": "text/javascript" });
    // The brackets make the function's source an expression that is called as soon as the page
    // loads it.
    response.end(isKnown ? `(${ymaps3})()` : "");
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  return { asked, address: `http://127.0.0.1:${port}`, close: () => server.close() };
}
