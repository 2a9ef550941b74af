/** The window of the system in which somebody chooses entries of his phone book. */
interface Navigator {
  contacts?: {
    select(
      properties: readonly ("name" | "tel" | "email")[],
      options: { multiple: boolean },
    ): Promise<{ name?: string[]; tel?: string[]; email?: string[] }[]>;
  };
}
