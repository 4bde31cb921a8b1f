// Records from the cloud that several tabs use.

export interface UserAccount {
  username: string;
  loginName?: string;
  email?: string;
  role?: string;
  primaryAdmin?: boolean;
  approved?: boolean | number;
  blocked?: boolean;
  machineCount?: number;
  credits?: number;
  /** A studio's team wallet. */
  agentBalance?: number;
  /** An employee's studio. */
  agentUsername?: string;
  subsiteId?: string;
  subsiteName?: string;
  subsiteCustomer?: boolean;
  /** The sum of the account's recharges, or null while the cloud hasn't added it up. */
  rechargeTotal?: number | null;
  signinBalance?: number | null;
  inviteBalance?: number | null;
  /** Whether the account may use the API. Null or absent if the cloud can't switch this. */
  apiAccessEnabled?: boolean | number | null;
  apiAccessPreview?: boolean;
  apiAccessUnverified?: boolean;
  createdAt?: string;
}

export interface AccountUsage {
  username: string;
  /** Reserved for tasks that are still running. */
  processing?: number;
  /** Charged and not refunded. */
  used?: number;
}

export type PlatformStats = Partial<Record<'total' | 'users' | 'admins' | 'credits', number>>;

export interface OperationsReport {
  today?: Partial<Record<'tasks' | 'succeeded' | 'failed' | 'processing' | 'net' | 'refunds' | 'signins', number>>;
  totals?: { invitedUsers?: number };
  usage?: AccountUsage[];
}

export interface Announcement {
  title: string;
  content: string;
  enabled: boolean;
}

/** What the task monitor needs of a video model. */
export interface ModelSummary {
  id: string;
  name?: string;
  archived?: boolean | number;
  modelEnabled?: boolean | number;
  apiEnabled?: boolean | number;
}

export interface LedgerEntry {
  created_at: string;
  username: string;
  loginName?: string;
  kind: string;
  amount: number;
  /** Yuan paid. */
  cash?: number | null;
  note?: string;
  /** The user who made the entry. Undefined if the service made it. */
  actor?: string;
}
