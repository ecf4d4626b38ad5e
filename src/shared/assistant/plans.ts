export type PlanStatus = "active" | "completed" | "cancelled";
export type PlanStepStatus = "pending" | "in_progress" | "completed" | "blocked" | "cancelled";

export interface PlanStep {
  id: string;
  title: string;
  description: string;
  status: PlanStepStatus;
  note?: string;
  /** Only while blocked. */
  blockedOn?: "user" | "approval";
  startedAt?: string;
  completedAt?: string;
}

/** What the assistant has set out to do in one conversation. */
export interface Plan {
  id: string;
  conversationId: string;
  title: string;
  description: string;
  goal: string;
  status: PlanStatus;
  steps: PlanStep[];
  cancelledByUser?: boolean;
  dismissedAt?: string;
  createdAt: string;
  updatedAt: string;
}
