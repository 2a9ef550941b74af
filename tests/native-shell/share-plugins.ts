/** What was shared with other apps, and the files for them in the app's cache folder. */
export interface PhoneSharing {
  /** False: the user closes the chooser without choosing an app. */
  chooses: boolean;
  shared: { title: string; text?: string; files?: string[] }[];
  /** The files by path. */
  cache: Map<string, Uint8Array<ArrayBuffer>>;
}

declare global {
  interface Phone {
    sharing: PhoneSharing;
  }
  interface Window {
    phone: Phone;
  }
}

export function sharePlugins(): void {
  // Tests and the file system below share this map, so a file put into it from either side is
  // there for both.
  const cache: PhoneSharing["cache"] = new Map();
  const sharing: PhoneSharing = { chooses: true, shared: [], cache };
  window.phone = Object.assign(window.phone ?? {}, { sharing });
  const folders = new Set<string>();

  // Also serves as the check that a file exists: the async methods below that call it reject when
  // the path is unknown.
  function read(path: string): Uint8Array<ArrayBuffer> {
    const bytes = cache.get(path);
    if (!bytes) throw new Error("File does not exist");
    return bytes;
  }
  const decode = (data: string) => Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0));

  const filesystem: QuilbaFilesystem = {
    async mkdir({ path }) {
      if (folders.has(path)) throw new Error("Directory exists");
      folders.add(path);
    },
    async readdir({ path }) {
      if (!folders.has(path)) throw new Error("Directory does not exist");
      // The slash keeps a folder "a" from listing "ab/x.txt". A file deeper down is listed too,
      // with the rest of its path as its name: "a/b/x.txt" becomes "b/x.txt".
      const inside = [...cache].filter(([file]) => file.startsWith(`${path}/`));
      return {
        files: inside.map(([file, bytes]) => ({ name: file.slice(path.length + 1), type: "file", size: bytes.length })),
      };
    },
    stat: async ({ path }) => ({ size: read(path).length }),
    async deleteFile({ path }) {
      read(path);
      cache.delete(path);
    },
    async writeFile({ path, data }) {
      // Android's limit, in bytes
      if (new TextEncoder().encode(path.split("/").at(-1)).length > 255) throw new Error("File name too long");
      // Replaces a file that is already there, while appendFile needs one to exist.
      cache.set(path, decode(data));
    },
    async appendFile({ path, data }) {
      // Each piece is decoded on its own, so it must be complete base64 and not a cut from a
      // longer string.
      cache.set(path, new Uint8Array(await new Blob([read(path), decode(data)]).arrayBuffer()));
    },
    async getUri({ path }) {
      read(path);
      return { uri: `file:///data/user/0/quilba/cache/${path}` };
    },
  };
  const share: QuilbaShare = {
    async share(message) {
      // The same error name with which the browser's own share call reports a closed chooser.
      // Nothing is recorded in that case.
      if (!sharing.chooses) throw new DOMException("Share canceled", "AbortError");
      sharing.shared.push(message);
    },
  };
  window.QuilbaPlugins = Object.assign(window.QuilbaPlugins ?? {}, { filesystem, share });
}
