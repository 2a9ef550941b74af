/** The browser's contact picker. */
interface Navigator {
  /**
   * Optional, as many browsers lack it: check for it before calling `select`.
   */
  contacts?: {
    select(
      properties: readonly ("name" | "tel" | "email")[],
      options: { multiple: boolean },
    ): Promise<{ name?: string[]; tel?: string[]; email?: string[] }[]>;
  };
}
