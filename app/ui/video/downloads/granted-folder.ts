/** The folder that the user has let this page write into. */
export const grantedFolder: { directory: FileSystemDirectoryHandle | null } = { directory: null };
